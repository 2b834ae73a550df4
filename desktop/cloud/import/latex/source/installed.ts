import { execFile } from "node:child_process"
import { homedir } from "node:os"
import { isAbsolute } from "node:path"

/** Any more could exceed the length of a command line. */
const MAX_NAMES = 500

/** Returns the paths at which the user's TeX installation has files with these names. Without one, there are none. */
export function findInstalled(names: readonly string[]) {
  const { promise, resolve } = Promise.withResolvers<string[]>()
  // It fails if it doesn't find all of them, but it prints the others.
  execFile("kpsewhich", ["--", ...names.slice(0, MAX_NAMES)], { cwd: homedir() }, (_, output) =>
    // Relative paths are of files in the working directory.
    resolve(output.split(/\r?\n/).filter(isAbsolute))
  )
  return promise
}
