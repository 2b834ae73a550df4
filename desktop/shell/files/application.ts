// Finds the application that the user wants a file opened with.

import { execFile } from "node:child_process"
import { existsSync, readdirSync, readFileSync } from "node:fs"
import { homedir } from "node:os"
import { dirname, extname, join, parse } from "node:path"
import { write } from "#desktop/shell/log/log.ts"

export async function checkAppExists(name: string) {
  const folders = ["/Applications", "/System/Applications", join(homedir(), "Applications")]
  if (process.platform === "darwin" && folders.some((folder) => existsSync(join(folder, `${name}.app`)))) return true
  return (await commandPaths(name)).length > 0
}

export const resolveAppPath = async (name: string) => windowsProgram(name, await commandPaths(name))

/** Editors on Windows put a script on the search path, which can't be started without a shell: find what it starts. */
export function windowsProgram(name: string, candidates: readonly string[]) {
  return (
    candidates.find(isExe) ??
    candidates.flatMap(scriptsOf).flatMap(scriptTargets)[0] ??
    candidates.flatMap((candidate) => programsNear(candidate, name))[0] ??
    candidates[0] ??
    null
  )
}

/** A command that isn't found makes the lookup fail, which gives no paths. */
function commandPaths(name: string) {
  return new Promise<string[]>((resolve) =>
    execFile(process.platform === "win32" ? "where" : "which", [name], { windowsHide: true }, (error, output) =>
      resolve(error ? [] : output.split("\n").flatMap((line) => line.trim() || []))
    )
  )
}

const isExe = (path: string) => /\.exe$/i.test(path)

function scriptsOf(candidate: string) {
  if (/\.(cmd|bat)$/i.test(candidate)) return [candidate]
  return extname(candidate) ? [] : [`${candidate}.cmd`, `${candidate}.bat`].filter((path) => existsSync(path))
}

function scriptTargets(script: string) {
  return unlessUnreadable(() => readFileSync(script, "utf8").split('"'))
    .map((piece) => piece.trim())
    .filter((piece) => /\.exe/i.test(piece))
    .map((piece) => {
      const fromScript = piece.split("%~dp0")[1]
      return fromScript === undefined ? piece : join(dirname(script), ...fromScript.split(/[\\/]/))
    })
    .filter((path) => existsSync(path))
}

function programsNear(candidate: string, name: string) {
  const reduce = (text: string) => text.toLowerCase().replace(/[^a-z\d]/g, "")
  const key = reduce(name)
  const isAlike = (stem: string) => key !== "" && stem !== "" && (stem.includes(key) || key.includes(stem))
  return ["..", "../..", "../../.."]
    .map((steps) => join(candidate, steps))
    .flatMap((folder) => unlessUnreadable(() => readdirSync(folder)).map((file) => join(folder, file)))
    .filter((path) => isExe(path) && isAlike(reduce(parse(path).name)))
}

function unlessUnreadable(read: () => string[]) {
  try {
    return read()
  } catch (error) {
    write("main", "skipped a place in the search for an application", { error }, "warn")
    return []
  }
}
