// Deletes temporary files that a killed server has left in the user's folder. They may contain keys.

import { rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { contains } from "#server/runtime/file/path.ts"
import { isAbandoned } from "#server/runtime/file/replace.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"

/**
 * Searches the open folder in the background, with a delay after opening. The home directory or a whole disk would take
 * too long.
 */
export const removeLeftovers = Effect.gen(function* () {
  const { directory, scope } = yield* currentInstance
  const ripgrep = yield* Ripgrep
  if (contains(directory, Path.home)) return
  const remove = (path: string) =>
    Effect.tryPromise(async () => {
      if (isAbandoned(path, (await stat(path)).mtimeMs)) await rm(path)
    })
  yield* ripgrep
    .find({ cwd: directory, pattern: "**/.kestrune-*", limit: Infinity, hidden: true })
    .pipe(
      Effect.flatMap(Effect.forEach(({ path }) => Effect.ignore(remove(join(directory, path))), { discard: true })),
      Effect.ignore({ log: "Warn", message: "leftovers were not looked for" }),
      Effect.delay("3 seconds"),
      Effect.forkIn(scope)
    )
})
