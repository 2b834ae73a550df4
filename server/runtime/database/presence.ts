// Tells which servers of a database are running. Each one locks a file of its own. The system releases the lock if the
// process crashes, but not during sleep. Unlike process ids, the names are never used again.

import { mkdirSync, readdirSync, statSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { removeSync } from "#common/node/file-in-use.ts"
import { isLocked, lockFile } from "#common/node/lock-file.ts"

export interface Presence {
  /** The name of this server. */
  readonly ownName: string
  readonly isRunning: (server: string) => boolean
}

/** For a database in memory, which has only this server. */
export const singleServer: Presence = { ownName: "own", isRunning: (server) => server === "own" }

/** Marks this server as running until the scope closes. */
export const markRunning = Effect.fnUntraced(function* (folder: string) {
  const ownName = crypto.randomUUID()
  const isRunning = (server: string) => server === ownName || isLocked(join(folder, server))

  yield* Effect.acquireRelease(
    Effect.try(() => {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      // A new file may not be locked yet.
      const endedServers = readdirSync(folder).filter(
        (server) => ageMs(join(folder, server)) > 60_000 && !isRunning(server)
      )
      for (const server of endedServers) removeSync(join(folder, server))
      return lockFile(join(folder, ownName))
    }),
    (lock) =>
      Effect.sync(() => {
        lock.close()
        removeSync(join(folder, ownName))
      })
  )
  return { ownName, isRunning } satisfies Presence
})

export const hasRunningServer = (folder: string) => readdirSync(folder).some((server) => isLocked(join(folder, server)))

const ageMs = (file: string) => Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Date.now())
