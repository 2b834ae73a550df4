// Tells what a search without results has left out because of ignore files.

import { join } from "node:path"
import { Effect } from "effect"
import type { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"

interface Searched {
  readonly cwd: string
  /** The pattern of the file names that were searched. */
  readonly pattern?: string | undefined
  readonly accept: (path: string) => boolean
}

/** In a larger folder, the search isn't worth the wait. */
const maxFiles = 200_000
const timeLimit = "500 millis"

/** Returns what to add to "No files found": one of the ignored files, or nothing if there are none. */
export const noteOnIgnored = ({ find }: Ripgrep["Service"], { cwd, pattern = "*", accept }: Searched) =>
  Effect.gen(function* () {
    const searched = yield* find({ cwd, pattern, limit: maxFiles })
    if (searched.length === maxFiles) return ""
    const known = new Set(searched.map(({ path }) => path))
    const isLeftOut = (path: string) => !known.has(path) && accept(path)
    const [file] = yield* find({ cwd, pattern, limit: 1, ignored: true, accept: isLeftOut })
    return file
      ? `. Files that .gitignore or a similar file excludes were left out, such as ${join(cwd, file.path)}`
      : ""
  }).pipe(
    Effect.timeoutOrElse({ duration: timeLimit, orElse: () => Effect.succeed("") }),
    Effect.orElseSucceed(() => "")
  )
