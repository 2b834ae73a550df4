// Which servers of a database are running. Each holds a lock on a file of its own: the system lets go of it at the
// moment of a crash, and not during sleep, and no other process ever gets its name as it may get its number.

import { mkdirSync, readdirSync, rmSync, statSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { Effect } from "effect"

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

  // Node has no file locks, but SQLite has.
  yield* Effect.acquireRelease(
    Effect.try(() => {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      // A young file may be about to be locked.
      const gone = readdirSync(folder).filter((server) => ageMs(join(folder, server)) > 60_000 && !isRunning(server))
      for (const server of gone) rmSync(join(folder, server), { force: true })
      const lock = new DatabaseSync(join(folder, own))
      lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE")
      return lock
    }),
    (lock) =>
      Effect.sync(() => {
        lock.close()
        rmSync(join(folder, own), { force: true })
      })
  )
  return { own, isRunning } satisfies Presence
})

const isLocked = (file: string) => {
  try {
    using probe = new DatabaseSync(file, { readOnly: true })
    probe.exec("PRAGMA schema_version")
    return false
  } catch (error) {
    return (error as { readonly errcode?: number }).errcode === sqliteBusy
  }
}

const sqliteBusy = 5

const ageMs = (file: string) => Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Date.now())
