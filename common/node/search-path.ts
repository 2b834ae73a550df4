// Keeps programs that the app starts from running what lies in their working directory, which may be a folder from a
// stranger.

import { homedir } from "node:os"
import { posix, win32 } from "node:path"

/**
 * Windows searches for a program first in the working directory, and only then on the search path: a "git.exe" in a
 * project would run as soon as the project is opened. This variable disables that for a process, and for cmd.exe.
 */
export const searchPathOnlyEnvironment = { NoDefaultCurrentDirectoryInExePath: "quorvel" }

/**
 * Variables that list folders with programs or code. In others, such as TEXINPUTS and JULIA_LOAD_PATH, an empty element
 * stands for the defaults.
 */
const codeFolderVariable =
  /^(PATH|LD_LIBRARY_PATH|DYLD_\w+_PATH|PYTHONPATH|PERL5?LIB|RUBYLIB|NODE_PATH|R_LIBS(_USER|_SITE)?)$/i

/**
 * Removes relative and empty folders from these variables, because they mean the working directory. Many users have an
 * empty one without knowing: `LD_LIBRARY_PATH=/usr/local/cuda/lib64:$LD_LIBRARY_PATH` leaves it if the variable was unset.
 */
export function removeRelativeFolders(environment = process.env, platform = process.platform) {
  const isWindows = platform === "win32"
  const { delimiter, isAbsolute } = isWindows ? win32 : posix
  for (const [name, value] of Object.entries(environment)) {
    if (value === undefined || !codeFolderVariable.test(name)) continue
    const folders = value
      // The loader of Linux accepts semicolons too.
      .split(isWindows ? delimiter : /[:;]/)
      .map((folder) => folder.replace(/^~(?=[\\/])/, homedir()))
      .filter((folder) => isAbsolute(folder.replaceAll('"', "")))
      .join(delimiter)
    // An empty PATH means the working directory too.
    environment[name] = folders || (name === "PATH" && !isWindows ? "/usr/bin:/bin" : "")
  }
}

/**
 * Returns the search path up to the active Python environment, outside of Windows. Without one, it is empty: programs also
 * inherit its variables where it is no longer active.
 */
export function foldersToPython({ PATH = "", VIRTUAL_ENV, CONDA_PREFIX }: NodeJS.ProcessEnv): readonly string[] {
  const programs = [VIRTUAL_ENV, CONDA_PREFIX].flatMap((folder) => folder?.replace(/\/*$/, "/bin") ?? [])
  const folders = PATH.split(":")
  const end = folders.findIndex((folder) => programs.includes(folder)) + 1
  // `npm start` puts the programs of this repository first, also its own Node.
  return folders.slice(0, end).filter((folder) => !folder.includes("/node_modules/"))
}
