// Guesses the encoding of a text file from its bytes.

import { isAscii } from "node:buffer"

export type Encoding = "utf-8" | "utf-16le" | "utf-16be" | "gb18030" | "big5" | "windows-1252"

export interface Guess {
  readonly encoding: Encoding
  /** Set if other encodings are as likely, or this one is a bad match. Text written in it may be unreadable. */
  readonly isDoubtful?: boolean
}

/** Decodes a text for reading only. Invalid bytes become U+FFFD. */
export const readableText = (bytes: Uint8Array) => new TextDecoder(guessEncoding(bytes)).decode(bytes)

/** Takes a whole file or its beginning. */
export const guessEncoding = (bytes: Uint8Array): Encoding => guess(bytes).encoding

export function guess(bytes: Uint8Array): Guess {
  const sniffer = makeSniffer()
  for (let at = 0; at < bytes.length; at += chunkSize) sniffer.add(bytes.subarray(at, at + chunkSize))
  return sniffer.guess()
}

/** Whole files are checked in chunks of the same size as streams, so that the result is the same. */
const chunkSize = 64 * 1024

/** Uses the first chunk that is not pure ASCII and the one after it. A long English beginning says nothing. */
export function makeSniffer() {
  const evidence: Uint8Array[] = []
  const guess = () => judge(Buffer.concat(evidence))
  return {
    add: (chunk: Uint8Array) => {
      if (evidence.length === 0 ? !isAscii(chunk) : evidence.length === 1) evidence.push(chunk)
    },
    guess,
    encoding: () => guess().encoding
  }
}

function judge(bytes: Buffer): Guess {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return { encoding: "utf-16le" }
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return { encoding: "utf-16be" }
  // `stream` ignores an incomplete last character.
  const read = new TextDecoder("utf-8").decode(bytes, { stream: true })
  const damaged = count(read, /\uFFFD/g)
  if (damaged === 0 || damaged < count(read, /[^\0-\x7F\uFFFD]/g)) return { encoding: "utf-8" }
  // Chinese characters are mostly pairs of high bytes. Accented letters are single ones between ASCII letters.
  const raw = bytes.toString("latin1")
  if (count(raw, /[\x81-\xFE][\x80-\xFE]/g) * 4 <= count(raw, /[\x80-\xFF]/g)) return { encoding: "windows-1252" }
  return judgeChinese(raw.match(/[\x80-\xFF][\x30-\xFF]/g) ?? [])
}

/** Nearly all characters of a text are punctuation or common ones, which are in one range of each encoding. */
function judgeChinese(characters: readonly string[]): Guess {
  const share = (common: RegExp) => characters.filter((bytes) => common.test(bytes)).length / characters.length
  const simplified = share(/^[\xA1-\xA3\xB0-\xD7][\xA1-\xFE]/)
  const traditional = share(/^[\xA1-\xC6][\x40-\x7E\xA1-\xFE]/)
  return {
    encoding: traditional > simplified ? "big5" : "gb18030",
    // Japanese, Korean and Russian texts have pairs of high bytes too, and very short texts say little.
    isDoubtful: traditional === simplified || Math.max(traditional, simplified) < 0.5
  }
}

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0
