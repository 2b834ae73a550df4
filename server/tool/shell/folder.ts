// Which folders outside of the project a command line touches.

import { isAbsolute, parse, resolve, sep } from "node:path"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { outsidePattern, type ProjectFolders } from "#server/tool/external-directory.ts"
import {
  bareName,
  isDevice,
  type ShellCommand,
  type ShellStep,
  type ShellWord,
  unknown
} from "#server/tool/shell/command.ts"

const CWD = new Set(["cd", "chdir", "popd", "pushd", "push-location", "set-location"])

/** Commands whose arguments are files. */
const FILES = new Set(
  `add-content cat chmod chown copy-item cp get-content head ln ls mkdir move-item mv new-item remove-item rename-item rm
  rmdir set-content tail tee touch truncate wc ${[...CWD].join(" ")}`.split(/\s+/)
)

/** More of them, in the shells of Windows. */
const WINDOWS_FILES = new Set(
  "ac copy cpi del dir erase gc md mi move ni rd ren rename ri rni robocopy sc type xcopy".split(" ")
)

/** Turns a path of the shell into one for Node. */
type ToNative = (path: string) => string | Promise<string>

/** The patterns to ask for, in the order of the line. */
export const foldersOutside = async (
  steps: ReadonlyArray<ShellStep>,
  cwd: string,
  instance: ProjectFolders,
  toNative: ToNative
) => {
  const outside = new Set<string>()
  const touch = async (path: string) => {
    const pattern = isDevice(path) ? undefined : await outsidePattern(instance, path)
    if (pattern !== undefined) outside.add(pattern)
  }
  await touch(cwd)

  /** The folders in which the next command may find itself. */
  let places: ReadonlyArray<string> = [cwd]
  const visited = new Set(places)
  const left: Array<ReadonlyArray<string>> = []
  for (const step of steps) {
    if (step === "enter") left.push(places)
    else if (step === "leave") places = left.pop()!
    else {
      // To `cd`, "link/.." is where the link stands; to all others it is the folder above the link's target.
      const locate = isMove(step) ? resolve : asWritten
      for (const path of pathsOf(step)) {
        const native = isDevice(path) ? path : await toNative(path)
        for (const place of places) await touch(locate(place, native))
      }
      if (isMove(step)) places = fewest(await move(step, places, [...visited], toNative))
      for (const place of places) visited.add(place)
    }
  }
  return [...outside]
}

/** Changes the directory and does nothing else. */
export const isMove = ({ prefix, words, files, ignoresCase }: ShellCommand) => {
  const name = words[0]?.value ?? ""
  return CWD.has(ignoresCase ? name.toLowerCase() : name) && prefix === "" && files.length === 0
}

/** On Windows, "\\x" lies on the drive that the command works on. */
const asWritten = (folder: string, path: string) => {
  if (!isAbsolute(path)) return folder + sep + path
  return /^[/\\](?![/\\])/.test(path) ? parse(folder).root + path.slice(1) : path
}

/** Every `cd` that may fail doubles the places. Those nearest to the root are kept: from them a path leads out first. */
const fewest = (places: ReadonlyArray<string>) =>
  [...new Set(places)].toSorted((one, other) => one.split(sep).length - other.split(sep).length).slice(0, 32)

const move = async (
  { words, guards, hasSlashOptions }: ShellCommand,
  places: ReadonlyArray<string>,
  visited: ReadonlyArray<string>,
  toNative: ToNative
): Promise<ReadonlyArray<string>> => {
  const [name, ...all] = words
  const args = hasSlashOptions ? all.filter(({ value }) => !value.startsWith("/")) : all
  // Alone it only tells where it is.
  if (hasSlashOptions && args.length === 0 && name!.value !== "popd") return places
  const isWayBack = args.length === 0 ? /^(popd|pushd)$/.test(name!.value) : args[0]!.value === "-"
  if (isWayBack) return visited
  const target = args.find(({ value }) => !value.startsWith("-"))
  const [written] = target === undefined ? [Path.home] : pathOf(target)
  if (written === undefined) return places
  const path = await toNative(written)
  const next = places.map((place) => resolve(place, path))
  // After a `cd` that fails, the rest of the line runs where it was.
  return guards || (await Promise.all(next.map(isDirectory))).every(Boolean) ? next : [...places, ...next]
}

const pathsOf = ({ words: [name, ...args], files, ignoresCase, hasSlashOptions }: ShellCommand) => {
  const program = bareName(name?.value ?? "").toLowerCase()
  const takesFiles = FILES.has(program) || (ignoresCase === true && WINDOWS_FILES.has(program))
  const named = hasSlashOptions ? args.filter(({ value }) => !value.startsWith("/")) : args
  return [...files, ...(takesFiles ? named : [])].flatMap(pathOf)
}

/** An argument as a path, as far as it is known before the command runs; options are none, but may carry one. */
const pathOf = ({ value }: ShellWord) => {
  const path = value.startsWith("-") ? (/^--[\w-]+=(.+)/s.exec(value)?.[1] ?? "") : value
  const end = path.indexOf(unknown)
  const known = end < 0 ? path : path.slice(0, Math.max(path.lastIndexOf("/", end), path.lastIndexOf(sep, end)) + 1)
  return known === "" ? [] : [known]
}
