// Finds the icon of a project among its files.

import { join } from "node:path"
import { Effect } from "effect"
import { splitNames } from "#server/project/git/name.ts"
import { gitOutput, patternEnvironment } from "#server/project/git/run.ts"
import type { FSUtil } from "#server/runtime/file/file-util.ts"
import { mimeType } from "#server/runtime/file/path.ts"

/** The icon is part of the project's record, which is sent to every window with every change. */
const maxIconBytes = 256 * 1024

/** Returns the favicon with the shortest path, as a data URL. */
export const findIcon = Effect.fnUntraced(function* (fs: FSUtil["Service"], worktree: string) {
  const patterns = ["ico", "png", "svg", "jpg", "jpeg", "webp"].map((type) => `:(glob)**/favicon.${type}`)
  const args = ["ls-files", "--cached", "--others", "--exclude-standard", "-z", "--", ...patterns]
  const names = splitNames(yield* gitOutput(args, { cwd: worktree, environment: patternEnvironment }))
  const [name] = names.toSorted((one, other) => one.length - other.length)
  if (name === undefined || (yield* fs.stat(join(worktree, name))).size > maxIconBytes) return undefined
  return `data:${mimeType(name)};base64,${Buffer.from(yield* fs.readFile(join(worktree, name))).toString("base64")}`
})
