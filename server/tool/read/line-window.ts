// Some lines of a file of any size. Only they are kept while the file streams by.

import { isAscii } from "node:buffer"
import { TextDecoder } from "node:util"
import { makeSniffer } from "#server/runtime/file/encoding.ts"

export const MAX_LINE_LENGTH = 2000
const MAX_LINE_SUFFIX = `... (line truncated to ${MAX_LINE_LENGTH} chars)`
export const MAX_BYTES = 50 * 1024

export interface LineWindow {
  readonly raw: readonly string[]
  /** How many lines were seen: all, unless the window was cut. */
  readonly count: number
  /** The next line would have been too much. */
  readonly cut: boolean
  /** There are lines behind the window. */
  readonly more: boolean
  /** One of the lines lacks its end. */
  readonly shortened: boolean
}

/** Reads lines from `offset` on, counted from 1. The encoding has to be one in which a line feed is a single byte. */
export function readLines(offset: number, limit: number, maxBytes = MAX_BYTES) {
  const raw: string[] = []
  const sniffer = makeSniffer()
  let decoder: TextDecoder | undefined
  let count = 0
  let bytes = 0
  let cut = false
  /** The beginning of the line that has not ended yet. */
  let open = Buffer.alloc(0)
  let isOpen = false

  const isWanted = () => count + 1 >= offset && raw.length < limit

  const endLine = () => {
    if (isWanted()) {
      const text = isAscii(open) ? open.toString() : (decoder ??= new TextDecoder(sniffer.encoding())).decode(open)
      const line = shorten(text.replace(/\r$/, ""))
      bytes += Buffer.byteLength(line) + (raw.length > 0 ? 1 : 0)
      if (bytes > maxBytes) cut = true
      else raw.push(line)
      open = Buffer.alloc(0)
    }
    isOpen = false
    count += 1
  }

  return {
    /** Takes the next bytes and tells whether more are wanted. */
    add: (chunk: Uint8Array) => {
      sniffer.add(chunk)
      let start = 0
      while (start < chunk.length && !cut) {
        const found = chunk.indexOf(lineFeed, start)
        const end = found < 0 ? chunk.length : found
        if (isWanted() && open.length < maxRawLength) {
          open = Buffer.concat([open, chunk.subarray(start, Math.min(end, start + maxRawLength))])
        }
        isOpen = true
        if (found >= 0) endLine()
        start = end + 1
      }
      return !cut
    },
    end: (): LineWindow => {
      if (isOpen && !cut) endLine()
      return {
        raw,
        count,
        cut,
        more: cut || count >= offset + raw.length,
        shortened: raw.some((line) => line.length > MAX_LINE_LENGTH)
      }
    }
  }
}

const lineFeed = 10

/** No encoding needs more bytes for what is shown of a line and the next character, which tells that there is more. */
const maxRawLength = (MAX_LINE_LENGTH + 1) * 4

const shorten = (line: string) =>
  line.length <= MAX_LINE_LENGTH
    ? line
    : line.slice(0, MAX_LINE_LENGTH).replace(/[\uD800-\uDBFF]$/, "") + MAX_LINE_SUFFIX
