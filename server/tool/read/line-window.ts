// Collects a range of lines while a file is streamed. Only these lines are kept in memory.

import { isAscii } from "node:buffer"
import { TextDecoder } from "node:util"
import { makeSniffer } from "#server/runtime/file/encoding.ts"

export const MAX_LINE_LENGTH = 2000
const MAX_LINE_SUFFIX = `... (line truncated to ${MAX_LINE_LENGTH} chars)`
export const MAX_BYTES = 50 * 1024

export interface LineWindow {
  readonly raw: readonly string[]
  /** The number of lines read so far: all lines of the file, unless `cut`. */
  readonly count: number
  /** Reading stopped because the next line would exceed the size limit. */
  readonly cut: boolean
  /** The file has more lines after the window. */
  readonly more: boolean
  /** At least one line was too long and is truncated. */
  readonly shortened: boolean
}

/** Collects lines from `offset` on, counted from 1. In the encoding, a line feed has to be a single byte. */
export function readLines(offset: number, limit: number, maxBytes = MAX_BYTES) {
  const raw: string[] = []
  const sniffer = makeSniffer()
  let decoder: TextDecoder | undefined
  let count = 0
  let bytes = 0
  let cut = false
  /** The bytes so far of the current line. */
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
    /** Returns false once no more bytes are needed. */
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

/** Characters have four bytes at most. Reads one more than is shown, to detect a truncated line. */
const maxRawLength = (MAX_LINE_LENGTH + 1) * 4

const shorten = (line: string) =>
  line.length <= MAX_LINE_LENGTH
    ? line
    : line.slice(0, MAX_LINE_LENGTH).replace(/[\uD800-\uDBFF]$/, "") + MAX_LINE_SUFFIX
