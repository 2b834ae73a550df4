// Finds the bash of Git for Windows.

import { win32 } from "node:path"

/** Returns the possible paths, most likely first. `git` is the path of git if it was found. */
export function gitBashPaths(environment: NodeJS.ProcessEnv, git?: string): readonly string[] {
  const configuredPath = environment["KESTRUNE_GIT_BASH_PATH"]
  const folders = [
    // Git's executable is in "cmd" or in "mingw64\bin".
    ...(git === undefined ? [] : [win32.join(git, "../.."), win32.join(git, "../../..")]),
    ...["ProgramFiles", "ProgramFiles(x86)"].map((name) => joinIfSet(environment[name], "Git")),
    joinIfSet(environment["LOCALAPPDATA"], "Programs", "Git"),
    joinIfSet(environment["USERPROFILE"], "scoop", "apps", "git", "current")
  ].filter((folder) => folder !== undefined)
  // The bash in "usr\bin" doesn't find its tools.
  return [
    ...(configuredPath ? [configuredPath] : []),
    ...new Set(folders.map((folder) => win32.join(folder, "bin", "bash.exe")))
  ]
}

const joinIfSet = (folder: string | undefined, ...names: readonly string[]) =>
  folder ? win32.join(folder, ...names) : undefined

/** Whether a path is the "bash" of Windows, which starts a Linux (WSL) with other files and without our variables. */
export const isLinuxLauncher = (path: string) => /\\(system32|sysnative|windowsapps)\\bash(\.exe)?$/i.test(path)
