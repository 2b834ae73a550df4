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

const CWD = new Set(["cd", "chdir", "pop-location", "popd", "pushd", "push-location", "set-location"])

/** Commands whose arguments are files. */
const FILES = new Set(
  `add-content cat chmod chown clear-content copy-item cp get-childitem get-content head ln ls mkdir move-item mv new-item
  out-file remove-item rename-item rm rmdir set-content tail tee tee-object touch truncate wc ${[...CWD].join(" ")}`.split(
    /\s+/
  )
)

/** More of them, in the shells of Windows. */
const WINDOWS_FILES = new Set(
  `ac clc copy cpi del dir erase gc gci md mi mkdir move ni rd ren rename ri rmdir rni robocopy sc type
  xcopy`.split(/\s+/)
)

/** Turns a path of the shell into one for Node. */
type ToNative = (path: string) => string | Promise<string>

/** The patterns to ask for, in the order of the line. */
export async function foldersOutside(
  steps: readonly ShellStep[],
  cwd: string,
  instance: ProjectFolders,
  toNative: ToNative
) {
  const outside = new Set<string>()
  const touch = async (path: string) => {
    const pattern = isDevice(path) ? undefined : await outsidePattern(instance, path)
    if (pattern !== undefined) outside.add(pattern)
  }
  await touch(cwd)

  /** The folders in which the next command may find itself. */
  let places: readonly string[] = [cwd]
  const visited = new Set(places)
  const left: (readonly string[])[] = []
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
export function isMove({ prefix, words, files, ignoresCase, isGuess }: ShellCommand) {
  if (isGuess) return false
  const name = words[0]?.value ?? ""
  return CWD.has(ignoresCase ? name.toLowerCase() : name) && prefix === "" && files.length === 0
}

/** On Windows, "\\x" lies on the drive that the command works on, and "D:x" in the folder where that drive is. */
function asWritten(folder: string, path: string) {
  const { root } = parse(path)
  if (root === "") return folder + sep + path
  if (!isAbsolute(path)) return resolve(folder, root) + sep + path.slice(root.length)
  return /^[/\\](?![/\\])/.test(path) ? parse(folder).root + path.slice(1) : path
}

/** Every `cd` that may fail doubles the places. Those nearest to the root are kept: from them a path leads out first. */
const fewest = (places: readonly string[]) =>
  [...new Set(places)].toSorted((one, other) => one.split(sep).length - other.split(sep).length).slice(0, 32)

async function move(
  { words, guards, hasSlashOptions }: ShellCommand,
  places: readonly string[],
  visited: readonly string[],
  toNative: ToNative
): Promise<readonly string[]> {
  const name = words[0]!.value.toLowerCase()
  const args = words.slice(1).filter(({ value }) => !(hasSlashOptions && /^\/d$/i.test(value)))
  const isWayBack = args.length === 0 ? /^(pop|push)/.test(name) : /^[-+]$/.test(args[0]!.value)
  // Alone it only tells where it is.
  if (hasSlashOptions && args.length === 0 && !isWayBack) return places
  if (isWayBack) return visited
  const target = args.find(({ value }) => !value.startsWith("-"))
  const [written] = target === undefined ? [Path.home] : pathOf({ ...target, value: spread(target.value)[0]! })
  if (written === undefined) return places
  const path = await toNative(written)
  const next = places.map((place) => resolve(place, path))
  // After a `cd` that fails, the rest of the line runs where it was.
  return guards || (await Promise.all(next.map(isDirectory))).every(Boolean) ? next : [...places, ...next]
}

function pathsOf(command: ShellCommand) {
  const { words, files, ignoresCase = false, hasSlashOptions = false } = command
  const [name, ...args] = words
  const program = bareName(name?.value ?? "").toLowerCase()
  const isOwn = ignoresCase && WINDOWS_FILES.has(program)
  const options = isMove(command) ? /^\/d$/i : /^\//
  const named = hasSlashOptions && (isOwn || isMove(command)) ? args.filter(({ value }) => !options.test(value)) : args
  return [...files, ...(isOwn || FILES.has(program) ? named : [])]
    .flatMap((word) => (ignoresCase ? listed(word) : spread(word.value)).map((value) => ({ ...word, value })))
    .flatMap(pathOf)
}

/** The shells of Windows take "a,b" for two files, and "-Path:a" for an option with its value. */
function listed({ text, value }: ShellWord) {
  const path = value.replace(/^-\w+:/, "")
  return /^["']/.test(text) ? [path] : [...new Set([path, ...path.split(/[,;=+]/)])]
}

/** The words that bash makes of "{a,../b}", with the folder above where ".?" may find it. */
function spread(value: string, budget = 100): readonly string[] {
  const [, before, list, after] = /^(.*)\{([^{}]*,[^{}]*)\}(.*)$/s.exec(value) ?? []
  if (list === undefined) return [value.replace(mayBeParent, "..")]
  const ways = list.split(",")
  if (ways.length > budget) return [".."]
  return ways.flatMap((way) => spread(`${before}${way}${after}`, budget / ways.length))
}

const mayBeParent = /(?<=^|\/)\.([?*[][^/]*(?=\/)|\?$|\[[^!^/][^/]*$)/g

/** An argument as a path, as far as it is known before the command runs; options are none, but may carry one. */
function pathOf({ value }: ShellWord) {
  const path = value.startsWith("-") ? (/^--[\w-]+=(.+)/s.exec(value)?.[1] ?? "") : value
  const end = path.indexOf(unknown)
  const known = end < 0 ? path : path.slice(0, Math.max(path.lastIndexOf("/", end), path.lastIndexOf(sep, end)) + 1)
  return known === "" ? [] : [known]
}
