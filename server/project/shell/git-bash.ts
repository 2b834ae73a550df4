// The bash that comes with Git for Windows.

import { win32 } from "node:path"

/** Where it may be, the first before the others. `git` is the path of git, if that was found. */
export function gitBashPlaces(environment: NodeJS.ProcessEnv, git?: string): readonly string[] {
  const named = environment["KESTRUNE_GIT_BASH_PATH"]
  const folders = [
    // Git starts from "cmd", or from "mingw64\bin".
    ...(git === undefined ? [] : [win32.join(git, "../.."), win32.join(git, "../../..")]),
    ...["ProgramFiles", "ProgramFiles(x86)"].map((name) => inFolder(environment[name], "Git")),
    inFolder(environment["LOCALAPPDATA"], "Programs", "Git"),
    inFolder(environment["USERPROFILE"], "scoop", "apps", "git", "current")
  ].filter((folder) => folder !== undefined)
  // The one in "usr\bin" finds none of its tools.
  return [...(named ? [named] : []), ...new Set(folders.map((folder) => win32.join(folder, "bin", "bash.exe")))]
}

const inFolder = (folder: string | undefined, ...names: readonly string[]) =>
  folder ? win32.join(folder, ...names) : undefined

/** The "bash" of Windows itself works in a Linux beside it, which has other files and knows no variable of ours. */
export const isLinuxLauncher = (path: string) => /\\(system32|sysnative|windowsapps)\\bash(\.exe)?$/i.test(path)
