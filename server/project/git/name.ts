// Reads the file names that git prints, and finds their files.

import { isUtf8 } from "node:buffer"
import { lstatSync, type Stats } from "node:fs"
import { lstat } from "node:fs/promises"
import { join, resolve } from "node:path"
import { setImmediate as nextTurn } from "node:timers/promises"
import { decodeName, encodeName, toPath } from "#server/runtime/file/name-bytes.ts"
import { normalizePath, windowsPath } from "#server/runtime/file/path.ts"

/** Splits output that git separates by zero bytes, as with "-z". */
export function splitNames(output: Buffer): string[] {
  const fields = isUtf8(output)
    ? output.toString().split("\0")
    : output
        .toString("latin1")
        .split("\0")
        .map((field) => decodeName(Buffer.from(field, "latin1")))
  return fields.filter((field) => field !== "")
}

/** The same for fields that belong together in pairs, such as the state of a file and its name. */
export function splitPairs(output: Buffer) {
  const fields = splitNames(output)
  return Array.from({ length: fields.length / 2 }, (_, pair) => [fields[2 * pair]!, fields[2 * pair + 1]!] as const)
}

export const joinNames = (names: readonly string[]) => encodeName(names.map((name) => `${name}\0`).join(""))

/** Returns the path of a file in a working tree, for Node's file functions. */
export const pathOf = (worktree: string, name = "") => toPath(join(worktree, name))

/** Returns what lstat knows of a file, or undefined if it can't be read. */
export const tryLstat = (worktree: string, name: string) => lstat(pathOf(worktree, name)).catch(() => undefined)

/** Other work goes on after this time. */
const sliceMs = 5

/** The same for thousands of files: synchronous calls are many times faster. */
export async function forEachLstat(
  worktree: string,
  names: Iterable<string>,
  use: (name: string, found: Stats | undefined) => void,
  signal?: AbortSignal
) {
  let end = performance.now() + sliceMs
  for (const name of names) {
    use(name, tryLstatSync(pathOf(worktree, name)))
    if (performance.now() < end) continue
    await nextTurn()
    if (signal?.aborted) return
    end = performance.now() + sliceMs
  }
}

export function tryLstatSync(path: string | Buffer) {
  try {
    return lstatSync(path, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}

/** Returns the folders that contain a file, outermost first. */
export const parentFoldersOf = (name: string) => Array.from(name.matchAll(/\//g), ({ index }) => name.slice(0, index))

/** Resolves a path that git has printed against the directory that git ran in. */
export const resolvePath = (directory: string, text: string) =>
  normalizePath(resolve(directory, windowsPath(text.replace(/[\r\n]+$/, ""))))

/** Decodes git's C-style quoting; a name without quotes stays as it is. */
export function unquoteGitPath(text: string) {
  if (text.length < 2 || !text.startsWith('"') || !text.endsWith('"')) return text
  const bytes = encodeName(text.slice(1, -1))
    .toString("latin1")
    .replaceAll(/\\(?:([0-7]{1,3})|(.))/gs, (_, octal: string | undefined, other: string) =>
      octal === undefined ? (escapes[other] ?? other) : String.fromCharCode(Number.parseInt(octal, 8))
    )
  return decodeName(Buffer.from(bytes, "latin1"))
}

const escapes: Readonly<Record<string, string>> = { a: "\x07", b: "\b", f: "\f", n: "\n", r: "\r", t: "\t", v: "\v" }
