// Finds the application with which the user wants to open a file.

import { existsSync, readdirSync, readFileSync } from "node:fs"
import { homedir } from "node:os"
import { delimiter, dirname, extname, isAbsolute, join, parse } from "node:path"
import { write } from "#desktop/shell/log/log.ts"

export function checkAppExists(name: string) {
  const folders = ["/Applications", "/System/Applications", join(homedir(), "Applications")]
  if (process.platform === "darwin" && folders.some((folder) => existsSync(join(folder, `${name}.app`)))) return true
  return commandPaths(name).length > 0
}

export const resolveAppPath = (name: string) => findWindowsProgram(name, commandPaths(name))

/**
 * Returns the program to start. On Windows, editors put a script on PATH, which can't be started without a shell, so
 * this looks for the program behind it.
 */
export function findWindowsProgram(name: string, candidates: readonly string[]) {
  return (
    candidates.find(isExe) ??
    candidates.flatMap(scriptsOf).flatMap(scriptTargets)[0] ??
    candidates.flatMap((candidate) => programsNear(candidate, name))[0] ??
    candidates[0] ??
    null
  )
}

/**
 * Searches PATH itself. The system's "where" command prints Chinese folder names in an old encoding, and most editors
 * are installed in the user's own folder.
 */
export function commandPaths(name: string, searchPath = process.env["PATH"] ?? "", platform = process.platform) {
  const extensions = platform === "win32" ? ["", ".exe", ".cmd", ".bat"] : [""]
  const folders = searchPath.split(delimiter).filter(isAbsolute)
  return folders.flatMap((folder) => extensions.map((ending) => join(folder, name + ending))).filter(existsSync)
}

const isExe = (path: string) => /\.exe$/i.test(path)

function scriptsOf(candidate: string) {
  if (/\.(cmd|bat)$/i.test(candidate)) return [candidate]
  return extname(candidate) ? [] : [`${candidate}.cmd`, `${candidate}.bat`].filter((path) => existsSync(path))
}

function scriptTargets(script: string) {
  return readOrSkip(() => readFileSync(script, "utf8").split('"'))
    .map((piece) => piece.trim())
    .filter((piece) => /\.exe/i.test(piece))
    .map((piece) => {
      const fromScript = piece.split("%~dp0")[1]
      return fromScript === undefined ? piece : join(dirname(script), ...fromScript.split(/[\\/]/))
    })
    .filter((path) => existsSync(path))
}

function programsNear(candidate: string, name: string) {
  const lettersAndDigits = (text: string) => text.toLowerCase().replace(/[^a-z\d]/g, "")
  const key = lettersAndDigits(name)
  const isAlike = (stem: string) => key !== "" && stem !== "" && (stem.includes(key) || key.includes(stem))
  return ["..", "../..", "../../.."]
    .map((steps) => join(candidate, steps))
    .flatMap((folder) => readOrSkip(() => readdirSync(folder)).map((file) => join(folder, file)))
    .filter((path) => isExe(path) && isAlike(lettersAndDigits(parse(path).name)))
}

function readOrSkip(read: () => string[]) {
  try {
    return read()
  } catch (error) {
    write("main", "skipped a place in the search for an application", { error }, "warn")
    return []
  }
}
