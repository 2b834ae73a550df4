// Decodes the output of programs. Older Chinese programs print GB18030, even between lines in UTF-8.

import { isUtf8 } from "node:buffer"
import { Stream } from "effect"
import { type Encoding, guessEncoding } from "#common/encoding/encoding.ts"

interface Decoder {
  /** The beginning of a line whose encoding is still unclear. */
  readonly pendingBytes: Buffer
  /** The encoding of the latest lines that were Chinese but not UTF-8. */
  readonly legacy: Encoding | undefined
}

/** Longer lines are decoded before they end. */
const maxHeldBytes = 1024 * 1024

export const decodeOutput = <E, R>(bytes: Stream.Stream<Uint8Array, E, R>): Stream.Stream<string, E, R> =>
  Stream.mapAccum(
    bytes,
    (): Decoder => ({ pendingBytes: Buffer.alloc(0), legacy: undefined }),
    ({ pendingBytes, legacy }, chunk) => {
      const all = Buffer.concat([pendingBytes, chunk])
      const end = decodableLength(all)
      if (end === 0) return [{ pendingBytes: all, legacy }, []]
      const decoded = decode(all.subarray(0, end), legacy)
      return [{ pendingBytes: all.subarray(end), legacy: decoded.legacy }, [decoded.text]]
    },
    { onHalt: ({ pendingBytes, legacy }) => (pendingBytes.length === 0 ? [] : [decode(pendingBytes, legacy).text]) }
  )

/** Whole lines are decoded at once, because a single word can be valid in several encodings. */
function decodableLength(bytes: Buffer) {
  if (isUtf8(bytes)) return bytes.length
  const lines = bytes.findLastIndex((byte) => byte === 0x0a || byte === 0x0d) + 1
  if (lines > 0 || bytes.length <= maxHeldBytes) return lines
  // In all these encodings, white space is never part of another character.
  return bytes.findLastIndex((byte) => byte <= 0x20) + 1 || bytes.length
}

function decode(bytes: Buffer, known: Encoding | undefined) {
  if (known === undefined && isUtf8(bytes)) return { text: bytes.toString(), legacy: undefined }
  const lines = bytes
    .toString("latin1")
    .split("\n")
    .map((line) => Buffer.from(line, "latin1"))
  const invalid = lines.filter((line) => !isUtf8(line))
  const lineFeed = Buffer.from("\n")
  const encoding = invalid.length > 0 ? guessEncoding(Buffer.concat([lineFeed, ...invalid, lineFeed])) : known
  const isChinese = encoding === "gb18030" || encoding === "big5"
  const otherDecoder = new TextDecoder(encoding)
  const isOther = (line: Buffer) => !isUtf8(line) || (isChinese && isAmbiguous(line))
  const text = lines.map((line) => (isOther(line) ? otherDecoder.decode(line) : line.toString())).join("\n")
  return { text, legacy: isChinese ? encoding : known }
}

/** "目录" in GBK is "Ŀ¼" in UTF-8, where a Chinese character has three bytes and these have two. */
const isAmbiguous = (line: Buffer) => !/[^\0-\u07FF]/.test(line.toString())
