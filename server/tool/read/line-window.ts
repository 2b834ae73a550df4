// Collects a range of lines while a file is streamed. Only these lines are kept in memory.

import { isAscii } from "node:buffer"
import { TextDecoder } from "node:util"
import { makeSniffer } from "#common/encoding/encoding.ts"
import type { Lines } from "#server/history/known-files.ts"

export const MAX_LINE_LENGTH = 2000
export const MAX_BYTES = 50 * 1024
export const MAX_BYTES_LABEL = `${MAX_BYTES / 1024} KB`
/** For the models. A paper fills most of these bytes. */
export const severalFilesAdvice =
  "Read several files at once when you may need them all. But a paper takes 10,000 to 20,000 tokens: read a few at a time, and write down what you need from each, with its numbers, before you go on."
/** The lines of larger files aren't counted, unless the window is behind this place. */
const maxCountedBytes = 32 * 1024 ** 2

export interface LineWindow {
  readonly raw: readonly string[]
  /** The number of lines in the file, or of those read so far if it is too large to count them. */
  readonly count: number
  readonly isCounted: boolean
  /** The window ends early, because the next line would exceed the size limit. */
  readonly cut: boolean
  /** The file has more lines after the window. */
  readonly more: boolean
  /** The numbers of the lines that were too long and are truncated. */
  readonly shortened: readonly number[]
}

/**
 * Collects lines from `offset` on, counted from 1. In the encoding, a line feed has to be a single byte. With a limit of
 * one line, that line is truncated only if it exceeds `maxBytes`.
 */
export function makeLineReader(offset: number, limit: number, maxBytes = MAX_BYTES) {
  const raw: string[] = []
  const shortened: number[] = []
  const isSingleLine = limit === 1
  // Some encodings need twice as many bytes as UTF-8, and characters have four at most. Reads one character more than is
  // shown, to detect a truncated line.
  const maxRawLength = isSingleLine ? maxBytes * 2 + 4 : (MAX_LINE_LENGTH + 1) * 4
  const sniffer = makeSniffer()
  let decoder: TextDecoder | undefined
  let count = 0
  let bytes = 0
  let readBytes = 0
  let cut = false
  let isCounted = true
  /** The bytes so far of the current line. */
  let currentLine = Buffer.alloc(0)
  let hasCurrentLine = false

  const isWanted = () => count + 1 >= offset && raw.length < limit && !cut
  const hasMore = () => cut || count >= offset + raw.length

  const endLine = () => {
    if (isWanted()) {
      const text = isAscii(currentLine)
        ? currentLine.toString()
        : (decoder ??= new TextDecoder(sniffer.encoding())).decode(currentLine)
      const whole = text.replace(/\r$/, "")
      const line = truncateLine(whole)
      bytes += Buffer.byteLength(line) + (raw.length > 0 ? 1 : 0)
      if (bytes > maxBytes) cut = true
      else {
        if (line !== whole) shortened.push(count + 1)
        raw.push(line)
      }
      currentLine = Buffer.alloc(0)
    }
    hasCurrentLine = false
    count += 1
  }

  const truncateLine = (line: string) => {
    if (isSingleLine) return Buffer.byteLength(line) <= maxBytes ? line : shorten(line, Math.floor(maxBytes / 4))
    if (line.length <= MAX_LINE_LENGTH) return line
    return `${shorten(line, MAX_LINE_LENGTH)} (read it whole with offset ${count + 1}, limit 1)`
  }

  return {
    /** Returns false once no more bytes are needed. */
    add: (chunk: Uint8Array) => {
      sniffer.add(chunk)
      readBytes += chunk.length
      let start = 0
      while (start < chunk.length) {
        const found = chunk.indexOf(lineFeed, start)
        const end = found < 0 ? chunk.length : found
        if (isWanted() && currentLine.length < maxRawLength) {
          currentLine = Buffer.concat([currentLine, chunk.subarray(start, Math.min(end, start + maxRawLength))])
        }
        hasCurrentLine = true
        if (found >= 0) endLine()
        start = end + 1
      }
      isCounted = readBytes < maxCountedBytes || isWanted() || !hasMore()
      return isCounted
    },
    end: (): LineWindow => {
      if (hasCurrentLine) endLine()
      return { raw, count, isCounted, cut, more: hasMore(), shortened }
    },
    guessEncoding: sniffer.guess
  }
}

const lineFeed = 10

const shorten = (line: string, length: number) =>
  `${line.slice(0, length).replace(/[\uD800-\uDBFF]$/, "")}... (line truncated to ${length} chars)`

/** Returns the ranges of lines that the window shows completely. */
export function completeLines({ raw, more, shortened }: LineWindow, offset: number): readonly Lines[] {
  const ranges: Lines[] = []
  let first = offset
  for (const line of shortened) {
    ranges.push({ first, next: line })
    first = line + 1
  }
  ranges.push({ first, next: more ? offset + raw.length : undefined })
  return ranges.filter(({ first, next = Infinity }) => first < next)
}

/** The numbered lines, and a note about the rest of the file. */
export function numberLines(window: LineWindow, offset: number, textPath?: string) {
  const { raw, count, cut, more } = window
  if (count === 0) return ["The file is empty."]
  const next = offset + raw.length
  const shown = `lines ${offset} to ${next - 1} of ${countLines(window)}`
  const reason = cut ? `, as many as fit into ${MAX_BYTES_LABEL}` : ""
  return [
    raw.map((line, index) => `${offset + index}: ${line}`).join("\n"),
    more
      ? `(These are ${shown}${reason}. ${howToGoOn(next, textPath)})`
      : `(End of the file, which has ${count} lines.)`
  ]
}

export const countLines = ({ count, isCounted }: Pick<LineWindow, "count" | "isCounted">) =>
  isCounted ? `${count}` : `at least ${count}`

/** `textPath` is the file with the text of a document, if it is one. */
export const howToGoOn = (next: number, textPath?: string) =>
  `Go on with offset ${next}${textPath === undefined ? "" : `, or search with grep in ${textPath}, which holds all lines`}.`
