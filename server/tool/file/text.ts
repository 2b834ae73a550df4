// Texts come in the encodings of their authors' programs. A changed file goes back to disk in the one that it had.

import { isUtf8 } from "node:buffer"
import { Effect, Schema } from "effect"
import { encodeBig5 } from "#server/runtime/file/big5.ts"
import { type Encoding, guess } from "#server/runtime/file/encoding.ts"
import { encodeGb18030 } from "#server/runtime/file/gb18030.ts"

/** What has to be known of a file, besides its text, to write it back the same way. */
export interface TextFormat {
  readonly encoding: Encoding
  /** Begins with a byte-order mark. */
  readonly bom: boolean
  readonly lineEnding: "\n" | "\r\n"
  /** The characters that may be written, where the encoding is a mere guess: those that the file has already. */
  readonly characters?: ReadonlySet<string>
}

export interface TextFile {
  /** Without the byte-order mark; where every line ends with "\r\n" they end with "\n" here. */
  readonly text: string
  readonly format: TextFormat
}

/** A text that cannot be read, or written back, without damage. */
export class TextFileError extends Schema.TaggedError<TextFileError>()("TextFileError", { message: Schema.String }) {}

/** The format of a file that is new. */
export const newFile: TextFormat = { encoding: "utf-8", bom: false, lineEnding: "\n" }

/** Takes a file apart for editing. Fails when `encode` could not give its bytes back. */
export function decode(bytes: Uint8Array): Effect.Effect<TextFile, TextFileError> {
  const { encoding, isDoubtful = false } = isUtf8(bytes) ? { encoding: "utf-8" as const } : guess(bytes)
  const whole = toText(bytes, encoding)
  // Other encodings than UTF-16 have zero bytes only in files that are no texts.
  if (whole.includes("\0") || !toBytes(whole, encoding).equals(bytes)) {
    return new TextFileError({
      message: `The file holds bytes that are no ${encoding} text. Changing it as text would damage it.`
    })
  }
  const { bom, text } = splitBom(whole)
  const isWindows = text.includes("\r\n") && !/(^|[^\r])\n|\r\r\n/.test(text)
  return Effect.succeed({
    text: isWindows ? text.replaceAll("\r\n", "\n") : text,
    format: {
      encoding,
      bom,
      lineEnding: isWindows ? "\r\n" : "\n",
      ...(isDoubtful && { characters: new Set(text) })
    }
  })
}

/** The bytes of a text. A byte-order mark in the text is kept too. Fails on characters that the encoding lacks. */
export function encode(text: string, format: TextFormat): Effect.Effect<Uint8Array, TextFileError> {
  const { encoding, characters } = format
  const foreign = characters && [...new Set(text)].find((one) => one > "\x7F" && !characters.has(one))
  if (foreign !== undefined) {
    return new TextFileError({
      message: `Nobody can tell for certain in which encoding the file is, so that ${JSON.stringify(foreign)} could become unreadable in it. Nothing was written. Ask the user for the encoding, and convert the file to UTF-8 with a command first.`
    })
  }
  const plain = splitBom(text)
  const lines = format.lineEnding === "\r\n" ? plain.text.replace(/\r?\n/g, "\r\n") : plain.text
  const whole = joinBom(lines, format.bom || plain.bom)
  const bytes = toBytes(whole, encoding)
  if (toText(bytes, encoding) === whole) return Effect.succeed(bytes)
  const missing = [...new Set(whole)].find((character) => toText(toBytes(character, encoding), encoding) !== character)
  return new TextFileError({
    message: `The file is ${encoding} text, which cannot hold the character ${JSON.stringify(missing)}. Nothing was written.`
  })
}

/** A text from outside with its line ends as `decode` gives those of a file of this format. */
export const withPlainLineEnds = (text: string, { lineEnding }: TextFormat) =>
  lineEnding === "\r\n" ? text.replaceAll("\r\n", "\n") : text

/** All leading byte-order marks count as one. */
export function splitBom(text: string) {
  const plain = text.replace(/^\uFEFF+/, "")
  return { bom: plain.length < text.length, text: plain }
}

const joinBom = (text: string, bom: boolean) => (bom ? "\uFEFF" : "") + splitBom(text).text

const toText = (bytes: Uint8Array, encoding: Encoding) => new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes)

function toBytes(text: string, encoding: Encoding): Buffer {
  switch (encoding) {
    case "utf-8":
      return Buffer.from(text)
    case "utf-16le":
      return Buffer.from(text, "utf16le")
    case "utf-16be":
      return Buffer.from(text, "utf16le").swap16()
    case "gb18030":
      return encodeGb18030(text)
    case "big5":
      return encodeBig5(text)
    case "windows-1252":
      return encodeWindows1252(text)
  }
}

/** Differs from Latin-1 in 27 characters, among them the typographic quotes. */
function encodeWindows1252(text: string) {
  const characters = toText(
    Uint8Array.from({ length: 256 }, (_, byte) => byte),
    "windows-1252"
  )
  const codes = new Map(Array.from(characters, (character, byte) => [character, byte]))
  return Buffer.from(Array.from(text, (character) => codes.get(character) ?? 0x3f))
}
