// Detects the encoding of a text file from its bytes.

import { isUtf8 } from "node:buffer"

/** Common Chinese characters. Nearly every Chinese text has some, and a text that is decoded wrongly has hardly any. */
const COMMON_CHINESE = /[的一是不了在有和人中大这這为為，、]/g
const SAMPLE_BYTES = 65_536

export const decodeAnyEncoding = (bytes: Uint8Array) => new TextDecoder(encodingOf(bytes)).decode(bytes)

/** Chinese Windows writes GB18030 or Big5, or UTF-16 with a byte order mark if the user chooses Unicode. */
function encodingOf(bytes: Uint8Array) {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le"
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be"
  if (isUtf8(bytes)) return "utf-8"
  // Looks at the text from its first non-ASCII byte on, since a long English beginning tells nothing.
  const start = bytes.findIndex((byte) => byte > 0x7f)
  const sample = bytes.subarray(start, start + SAMPLE_BYTES)
  const count = (encoding: string, letters: RegExp) =>
    new TextDecoder(encoding).decode(sample).match(letters)?.length ?? 0
  // A UTF-8 text may contain single broken characters, for example in a pasted comment.
  if (count("utf-8", /[^\0-\x7F\uFFFD]/g) >= 2 * count("utf-8", /\uFFFD/g)) return "utf-8"
  const simplified = count("gb18030", COMMON_CHINESE)
  const traditional = count("big5", COMMON_CHINESE)
  if (simplified + traditional === 0 && isEuropean(sample)) return "windows-1252"
  return traditional > simplified ? "big5" : "gb18030"
}

/**
 * In European texts, accented letters mostly stand alone between ASCII letters. Chinese characters are mostly pairs of
 * high bytes.
 */
function isEuropean(bytes: Uint8Array) {
  const raw = Buffer.from(bytes).toString("latin1")
  const [pairs = 0, all = 0] = [/[\x80-\xFF]{2}/g, /[\x80-\xFF]/g].map((pattern) => raw.match(pattern)?.length ?? 0)
  return pairs * 3 <= all
}
