// Deletes the versions that reverts have moved to the data folder, after the time for which the user can get them back.

import { readdir, rm } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { Path } from "#server/runtime/global.ts"

/** A day more than the 30 that the user is told, and one because a date begins earlier or later elsewhere. */
const keptMs = 32 * 24 * 60 * 60 * 1000

/** The app's earlier versions kept them in its own data. */
const roots = [...new Set([Path.undone, join(Path.data, "undone")])]

export const deleteOldVersions = Effect.tryPromise(async () => {
  for (const root of roots) {
    for (const day of await readdir(root).catch(() => [])) {
      if (Date.now() - Date.parse(day) > keptMs) await rm(join(root, day), { recursive: true })
    }
  }
}).pipe(Effect.ignore({ log: "Warn", message: "old versions of reverts were not deleted" }))
