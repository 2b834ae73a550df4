// Detects the encoding of a text from its bytes, in each process the same.

import { ASCII_CHARACTERS, ASCII_COST, languageCosts, utf8Cost } from "#common/encoding/language.ts"

export type Encoding = "utf-8" | "utf-16le" | "utf-16be" | OldEncoding
export type OldEncoding = keyof typeof languageCosts

export interface Guess {
  readonly encoding: Encoding
  /** Set if other encodings are as likely, or this one is a bad match. Text written in it may be unreadable. */
  readonly isDoubtful?: boolean
  /** The encoding that is nearly as likely. */
  readonly other?: Encoding
}

/** Decodes a text for reading only. Invalid bytes become U+FFFD. */
export const decodeAnyEncoding = (bytes: Uint8Array) => new TextDecoder(guessEncoding(bytes)).decode(bytes)

/** Takes a whole file or its beginning. `usual` is the result if it is as likely as another encoding. */
export function guessEncoding(bytes: Uint8Array, usual?: Encoding): Encoding {
  const { encoding, other } = guess(bytes)
  return usual && usual === other ? usual : encoding
}

export function guess(bytes: Uint8Array): Guess {
  const sniffer = makeSniffer()
  for (let at = 0; at < bytes.length && !sniffer.isFull(); at += CHUNK_BYTES)
    sniffer.add(bytes.subarray(at, at + CHUNK_BYTES))
  return sniffer.guess()
}

/** Whole files are checked in chunks of the same size as streams, so that the result is the same. */
const CHUNK_BYTES = 64 * 1024

/** Uses the first chunk that is not pure ASCII and the one after it. A long English beginning says nothing. */
export function makeSniffer() {
  const evidence: Uint8Array[] = []
  const guess = () => judge(join(evidence))
  const isFull = () => evidence.length === 2
  return {
    add: (chunk: Uint8Array) => {
      if (!isFull() && (evidence.length === 1 || !isAscii(chunk))) evidence.push(chunk)
    },
    isFull,
    guess,
    encoding: () => guess().encoding
  }
}

const LINE_FEED = 0x0a
/** More text would hardly make the guess better. */
const SAMPLE_BYTES = 4096
/** How much less likely, in bits, another encoding has to be. */
const MIN_LEAD = 8
/** What a byte outside ASCII costs if the text makes no sense. In the common languages, it costs 4 to 7. */
const MAX_BYTE_COST = 8.5
/** What an encoding costs at most for being rare. */
const MAX_START_COST = 22
/** So many characters of two bytes may be valid UTF-8 by chance. */
const MAX_CHANCE_CHARACTERS = 6

function judge(evidence: Uint8Array): Guess {
  if (evidence[0] === 0xff && evidence[1] === 0xfe) return { encoding: "utf-16le" }
  if (evidence[0] === 0xfe && evidence[1] === 0xff) return { encoding: "utf-16be" }
  const wide = guessUnmarkedUtf16(evidence)
  if (wide) return { encoding: wide }
  if (isCertainlyUtf8(evidence)) return { encoding: "utf-8" }

  const sample = foreignLines(evidence)
  const [best, ...others] = Object.entries({ "utf-8": utf8Cost, ...languageCosts })
    .map(([name, costOf]) => {
      const text = decode(sample, name)
      return { encoding: name as Encoding, text, cost: costOf(text) }
    })
    .toSorted((one, other) => one.cost - other.cost)
  const { encoding, text, cost } = best!
  const next = others.find((other) => other.text !== text)
  if (next && next.cost - cost < MIN_LEAD) return { encoding, isDoubtful: true, other: next.encoding }
  const letters = count(text, ASCII_CHARACTERS)
  const isSenseless = cost - letters * ASCII_COST > (sample.length - letters) * MAX_BYTE_COST + MAX_START_COST
  return isSenseless ? { encoding, isDoubtful: true } : { encoding }
}

/** Some programs write UTF-16 without a byte-order mark. Its ASCII characters have a null byte, which other texts lack. */
function guessUnmarkedUtf16(bytes: Uint8Array) {
  if (!bytes.includes(0) || bytes.length % 2 > 0) return undefined
  const [best] = (["utf-16le", "utf-16be"] as const)
    .map((encoding) => {
      const text = new TextDecoder(encoding).decode(bytes, { stream: true })
      return { encoding, text, letters: count(text, ASCII_CHARACTERS) }
    })
    .toSorted((one, other) => other.letters - one.letters)
  const { encoding, text, letters } = best!
  // A list of file names may be separated by null bytes.
  const isOther = letters < text.length && !decode(bytes, "utf-8").includes("\uFFFD")
  return letters === 0 || isOther || NO_TEXT.test(text) ? undefined : encoding
}

/** Control characters except white space, and characters that don't exist. */
const NO_TEXT = /(?![\t\n\r\f])\p{Cc}|[\p{Cn}\p{Co}\uFFFD]/u

/** In other encodings, words of two characters are sometimes valid by chance: "目录" in GBK is "Ŀ¼" in UTF-8. */
function isCertainlyUtf8(bytes: Uint8Array) {
  // With `stream`, it ignores an incomplete last character.
  const text = new TextDecoder().decode(bytes, { stream: true })
  const replaced = count(text, /\uFFFD/g)
  // The character can also be in the text itself, whose other bytes are valid.
  const written = replaced > 0 ? count(decode(bytes, "windows-1252"), /ï¿½/g) : 0
  const damaged = replaced - written
  const long = count(text, /[\u0800-\uFFFC]/g) + written
  // A UTF-8 text may contain single broken characters, for example where TeX breaks the lines of its log.
  if (damaged > 0 || long > 0) return damaged * 2 <= long
  const short = count(text, /[\x80-\u07FF]/g)
  return short === 0 ? isAscii(bytes) : short > MAX_CHANCE_CHARACTERS || !/[\x80-\u07FF]{2}/.test(text)
}

/** Returns the first lines that aren't pure ASCII. In all these encodings, a line feed is a byte of its own. */
function foreignLines(bytes: Uint8Array) {
  const lines: Uint8Array[] = []
  for (let at = 0, length = 0; at < bytes.length && length < SAMPLE_BYTES;) {
    const end = bytes.indexOf(LINE_FEED, at) + 1 || bytes.length
    const line = bytes.subarray(at, Math.min(end, at + SAMPLE_BYTES))
    at += line.length
    if (!isAscii(line)) {
      lines.push(line)
      length += line.length
    }
  }
  return join(lines)
}

/** Null bytes may be a part of UTF-16. */
const isAscii = (bytes: Uint8Array) => bytes.every((byte) => byte > 0 && byte < 0x80)

function join(parts: readonly Uint8Array[]) {
  const joined = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  for (const part of parts) {
    joined.set(part, at)
    at += part.length
  }
  return joined
}

const decode = (bytes: Uint8Array, encoding: string) => new TextDecoder(encoding).decode(bytes)

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0
