// Deletes temporary files that a killed server has left in the user's folder, because they may contain keys. The user's
// own files among them are restored.

import { rm, stat } from "node:fs/promises"
import { Effect } from "effect"
import { removeAbandonedFolders } from "#server/project/git/backup-folder.ts"
import { pathOf } from "#server/project/git/name.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { recoverSpare } from "#server/project/snapshot/revert/spare.ts"
import { contains } from "#server/runtime/file/path.ts"
import { isAbandoned, isSpare } from "#server/runtime/file/temporary-name.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"

/**
 * Searches the open folder in the background, with a delay after opening. The home directory or a whole disk would take
 * too long.
 */
export const removeLeftovers = Effect.gen(function* () {
  const { directory, worktree, scope } = yield* currentInstance
  const ripgrep = yield* Ripgrep
  if (contains(directory, Path.home)) return
  yield* Effect.ignore(
    Effect.try(() => removeAbandonedFolders(worktree)),
    { log: "Warn", message: "leftover folders were not removed" }
  )
  const clear = (name: string) =>
    Effect.tryPromise(async () => {
      const path = pathOf(directory, name)
      // Not the modification time: the user may have saved the file long before it was to be replaced.
      if (!isAbandoned(name, (await stat(path)).ctimeMs)) return
      await (isSpare(name) ? recoverSpare(directory, name) : rm(path))
    }).pipe(Effect.ignore({ log: "Warn", message: "a leftover was not removed" }))
  yield* ripgrep
    .find({ cwd: directory, pattern: "**/.kestrune-*", limit: Infinity, hidden: true, ignored: true })
    .pipe(
      Effect.flatMap(Effect.forEach(({ path }) => clear(path), { discard: true })),
      Effect.ignore({ log: "Warn", message: "leftovers were not looked for" }),
      Effect.delay("3 seconds"),
      Effect.forkIn(scope)
    )
})
