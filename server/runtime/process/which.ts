// Where a program is found.

import { accessSync, constants, existsSync, lstatSync, statSync } from "node:fs"
import { posix, win32 } from "node:path"
import { Path } from "#server/runtime/global.ts"

/** The path of a program, looked up as a shell does it and then among the server's own. */
export const which = (command: string, environment = process.env) => candidates(command, environment).find(isProgram)

/** The first of these paths that is there, whatever ending Windows gives to a program. */
export const firstProgram = (paths: readonly string[]) =>
  paths.flatMap((path) => candidates(path, process.env)).find((path) => existsSync(path))

/** All places where it may be, the first before the others. Windows leaves the end of its name open. */
export function candidates(command: string, environment: NodeJS.ProcessEnv, platform = process.platform) {
  const isWindows = platform === "win32"
  const { delimiter, isAbsolute, join } = isWindows ? win32 : posix
  const folders = (environment["PATH"] ?? environment["Path"] ?? "")
    .split(delimiter)
    .map((folder) => (isWindows ? folder.replaceAll('"', "") : folder))
  const paths = isAbsolute(command)
    ? [command]
    : [...folders.filter(isAbsolute), Path.bin].map((folder) => join(folder, command))
  if (!isWindows) return paths
  const endings = (environment["PATHEXT"] || environment["PathExt"] || ".COM;.EXE;.BAT;.CMD").toLowerCase().split(";")
  const isWhole = endings.some((ending) => ending !== "" && command.toLowerCase().endsWith(ending))
  // A script for other systems often lies beside the one for Windows, under the bare name.
  return paths.flatMap((path) => (isWhole ? [path] : endings.filter(Boolean).map((ending) => path + ending)))
}

function isProgram(path: string) {
  try {
    // A program from the Windows store is a link that can only be started.
    if (process.platform === "win32") return !lstatSync(path).isDirectory()
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
