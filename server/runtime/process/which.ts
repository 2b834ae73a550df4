// Finds programs in the search path.

import { accessSync, constants, existsSync, lstatSync, statSync } from "node:fs"
import { posix, win32 } from "node:path"
import { Path } from "#server/runtime/global.ts"

/** Searches in PATH like a shell, and then among the programs that the server has downloaded. */
export const which = (command: string, environment = process.env) =>
  candidatePaths(command, environment).find(isProgram)

/** Returns the first path that exists. On Windows, tries all extensions of programs. */
export const firstProgram = (paths: readonly string[]) =>
  paths.flatMap((path) => candidatePaths(path, process.env)).find((path) => existsSync(path))

/** All possible paths in order. On Windows, with each extension of programs. */
export function candidatePaths(command: string, environment: NodeJS.ProcessEnv, platform = process.platform) {
  const isWindows = platform === "win32"
  const { delimiter, isAbsolute, join } = isWindows ? win32 : posix
  const folders = (environment["PATH"] ?? environment["Path"] ?? "")
    .split(delimiter)
    .map((folder) => (isWindows ? folder.replaceAll('"', "") : folder))
  const paths = isAbsolute(command)
    ? [command]
    : [...folders.filter(isAbsolute), Path.bin].map((folder) => join(folder, command))
  if (!isWindows) return paths
  const extensions = (environment["PATHEXT"] || environment["PathExt"] || ".COM;.EXE;.BAT;.CMD")
    .toLowerCase()
    .split(";")
  const hasExtension = extensions.some((ending) => ending !== "" && command.toLowerCase().endsWith(ending))
  // The name without an extension is not tried: it is often a script for other systems.
  return paths.flatMap((path) => (hasExtension ? [path] : extensions.filter(Boolean).map((ending) => path + ending)))
}

function isProgram(path: string) {
  try {
    // Programs from the Windows store are links that `stat` can't follow.
    if (process.platform === "win32") return !lstatSync(path).isDirectory()
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
