// Recognizes the files that programs run or read by themselves, wherever they are on this computer.

import { homedir } from "node:os"
import { dirname, isAbsolute, join, relative } from "node:path"
import { isRunAutomatically } from "#common/safety/protected-file.ts"
import { contains, isSamePath, withSlashes } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { candidatePaths, which } from "#server/runtime/process/which.ts"

/** The path may be relative to the project. */
export function isUsedByPrograms(path: string) {
  if (!isAbsolute(path)) return isRunAutomatically(path)
  if (agentFolders().some((folder) => contains(folder, path))) return false
  // Where the home directory itself is says nothing about the file.
  const home = [homedir(), Path.home].find((folder) => contains(folder, path))
  const name = home === undefined ? path : relative(home, path)
  return isRunAutomatically(name) || (home !== undefined && appData.test(withSlashes(name))) || isInSearchPath(path)
}

/** The agent's own files, and projects. */
const agentFolders = () => [Path.toolOutput, Path.tmp, join(Path.data, "plans"), join(Path.data, "worktree")]

/** Where Windows and macOS keep the settings of programs. Synchronized folders with documents are there too. */
const appData = /^(AppData\/(?!Local\/Temp\/)|Library\/(?!Mobile Documents\/|CloudStorage\/))/i

/**
 * Whether other programs run the file by its name alone, as git does with "git-lfs". For a path in the project, where not
 * all files in such a folder are programs. On Windows, a new file is one if it has the extension.
 */
export const isSearchedProgram = (path: string) =>
  isInSearchPath(path) &&
  (process.platform === "win32" ? candidatePaths(path, process.env).includes(path) : which(path) !== undefined)

const isInSearchPath = (path: string) =>
  candidatePaths("a", process.env).some((program) => isSamePath(dirname(program), dirname(path)))
