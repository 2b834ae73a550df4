// Defines the format in which ripgrep prints matching lines, and parses it. In these strings, each character stands for
// one byte.

import { isUtf8 } from "node:buffer"
import { normalize } from "node:path"
import type { FileMatch, Submatch } from "#common/file.ts"

/** Marks the start and the end of each match. */
const mark = "\x1E\x01\x1F"
const maxSubmatches = 100

/**
 * A line is printed as path, zero byte, line:offset:text. Ripgrep's JSON output has no size limit: a data file in a
 * single line would be printed whole, with a record for each of its matches.
 */
export const lineFormat = [
  "--no-heading",
  "--with-filename",
  "--null",
  "--line-number",
  "--byte-offset",
  `--replace=${mark}\${0}${mark}`,
  "--max-columns=65536",
  "--max-columns-preview"
]

export function readMatch(record: string): FileMatch | undefined {
  const [, name, line, offset, marked = ""] = /^(.*?)\0(\d+):(\d+):(.*)$/s.exec(record) ?? []
  if (name === undefined) return undefined
  const pieces = marked.split(mark)
  const bytes = pieces.join("").replace(/\r$/, "")
  const decode = decoderOf(bytes)

  const submatches: Submatch[] = []
  let start = 0
  for (const [index, piece] of pieces.slice(0, 2 * maxSubmatches).entries()) {
    const end = Math.min(start + piece.length, bytes.length)
    if (index % 2 === 1) submatches.push({ text: decode(bytes.slice(start, end)), start, end })
    start = end
  }
  const entry = { path: normalize(readName(name)), type: "file" as const }
  return { entry, line: Number(line), offset: Number(offset), text: decode(bytes), submatches }
}

export const readName = (bytes: string) => (/[\x80-\xFF]/.test(bytes) ? decoderOf(bytes)(bytes) : bytes)

/** Decodes parts of a text in the encoding of the whole. */
const decoderOf = (whole: string) =>
  isUtf8(Buffer.from(whole, "latin1"))
    ? (bytes: string) => Buffer.from(bytes, "latin1").toString()
    : (bytes: string) => new TextDecoder("gb18030").decode(Buffer.from(bytes, "latin1"))
