// Which servers of a database are running. Each holds a lock on a file of its own: the system lets go of it at the
// moment of a crash, and not during sleep, and no other process ever gets its name as it may get its number.

import { mkdirSync, readdirSync, rmSync, statSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { isLocked, lockFile } from "#server/runtime/file/lock-file.ts"

export interface Presence {
  /** The name of this server. */
  readonly own: string
  readonly isRunning: (server: string) => boolean
}

/** For a database in memory. */
export const alone: Presence = { own: "own", isRunning: (server) => server === "own" }

/** This server counts as running until the scope closes. */
export const bePresent = Effect.fnUntraced(function* (folder: string) {
  const own = crypto.randomUUID()
  const isRunning = (server: string) => server === own || isLocked(join(folder, server))

  yield* Effect.acquireRelease(
    Effect.try(() => {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      // A young file may be about to be locked.
      const gone = readdirSync(folder).filter((server) => ageMs(join(folder, server)) > 60_000 && !isRunning(server))
      for (const server of gone) rmSync(join(folder, server), { force: true })
      return lockFile(join(folder, own))
    }),
    (lock) =>
      Effect.sync(() => {
        lock.close()
        rmSync(join(folder, own), { force: true })
      })
  )
  return { own, isRunning } satisfies Presence
})

const ageMs = (file: string) => Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Date.now())
