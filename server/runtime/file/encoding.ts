// A file does not say in which encoding its author's program wrote it; its bytes tell.

import { isAscii } from "node:buffer"

export type Encoding = "utf-8" | "utf-16le" | "utf-16be" | "gb18030" | "windows-1252"

/** The text of a file that is only read: what is damaged in it becomes U+FFFD. */
export const readableText = (bytes: Uint8Array) => new TextDecoder(guessEncoding(bytes)).decode(bytes)

/** A whole file or its beginning. */
export const guessEncoding = (bytes: Uint8Array): Encoding => {
  const sniffer = makeSniffer()
  for (let at = 0; at < bytes.length; at += chunkSize) sniffer.add(bytes.subarray(at, at + chunkSize))
  return sniffer.encoding()
}

/** Files are looked at in pieces of this size, so that a stream and a whole file are judged alike. */
const chunkSize = 64 * 1024

/** Tells a file's encoding by its first two pieces that are more than ASCII; a long English beginning says nothing. */
export const makeSniffer = () => {
  const evidence: Array<Uint8Array> = []
  return {
    add: (chunk: Uint8Array) => {
      if (evidence.length === 0 ? !isAscii(chunk) : evidence.length === 1) evidence.push(chunk)
    },
    encoding: () => judge(Buffer.concat(evidence))
  }
}

const judge = (bytes: Buffer): Encoding => {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le"
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be"
  // The last character may be cut: `stream` holds it back.
  const read = new TextDecoder("utf-8").decode(bytes, { stream: true })
  const damaged = count(read, /\uFFFD/g)
  if (damaged === 0 || damaged < count(read, /[^\0-\x7F\uFFFD]/g)) return "utf-8"
  // Chinese characters are mostly pairs of high bytes, accented letters stand alone between plain ones.
  const raw = bytes.toString("latin1")
  return count(raw, /[\x81-\xFE][\x80-\xFE]/g) * 4 > count(raw, /[\x80-\xFF]/g) ? "gb18030" : "windows-1252"
}

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0
