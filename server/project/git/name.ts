// File names as git lists them: bytes, which need not be UTF-8.

import { isUtf8 } from "node:buffer"
import { lstat } from "node:fs/promises"
import { join, resolve } from "node:path"
import { normalizePath, windowsPath } from "#server/runtime/file/path.ts"

/**
 * An old archive unpacks to names in GBK. Their bytes become lone surrogates, which survive JSON and give the same
 * bytes back.
 */
export function decodeName(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString()
  const segment = (text: string) => {
    const own = Buffer.from(text, "latin1")
    if (isUtf8(own)) return own.toString()
    return text.replaceAll(/[\x80-\xff]/g, (byte) => String.fromCharCode(0xdc00 + byte.charCodeAt(0)))
  }
  return bytes.toString("latin1").split("/").map(segment).join("/")
}

export function encodeName(name: string): Buffer {
  if (name.isWellFormed()) return Buffer.from(name)
  return Buffer.concat(
    Array.from(name, (character) =>
      character.isWellFormed() ? Buffer.from(character) : Buffer.of(character.charCodeAt(0) & 0xff)
    )
  )
}

/** The fields of an output that was asked for with "-z". */
export function splitNames(output: Buffer): string[] {
  const fields = isUtf8(output)
    ? output.toString().split("\0")
    : output
        .toString("latin1")
        .split("\0")
        .map((field) => decodeName(Buffer.from(field, "latin1")))
  return fields.filter((field) => field !== "")
}

export const joinNames = (names: readonly string[]) => encodeName(names.map((name) => `${name}\0`).join(""))

/** A name of a working tree, as the file system takes it. On Windows, only texts may be longer than 260 characters. */
export function pathOf(worktree: string, name: string) {
  const path = join(worktree, name)
  return path.isWellFormed() ? path : encodeName(path)
}

/** What stands under a name, without following a link; nothing when it can't be seen. */
export const lookAt = (worktree: string, name: string) => lstat(pathOf(worktree, name)).catch(() => undefined)

/** The folders above a name, outermost first. */
export const foldersOf = (name: string) => Array.from(name.matchAll(/\//g), ({ index }) => name.slice(0, index))

/** A path that git has printed, resolved against the directory that it ran in. */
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
