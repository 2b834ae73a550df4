import { resolve } from "node:path"
import { Effect } from "effect"
import type { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"

/**
 * Returns the real path of a file in a directory. Dies if the path leaves the directory, directly or through a link.
 */
export const resolveInside = Effect.fnUntraced(function* (fs: FSUtil["Service"], directory: string, path: string) {
  const absolute = yield* assertInside(directory, resolve(directory, path))
  return yield* assertInside(yield* fs.realPath(directory), yield* fs.realPath(absolute))
}, Effect.orDie)

export const assertInside = (directory: string, path: string) =>
  contains(directory, path) ? Effect.succeed(path) : Effect.die(new Error("Path escapes the location"))
