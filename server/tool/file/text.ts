// Decodes text files for editing and encodes them again with the same encoding, byte-order mark and line endings.

import { Effect } from "effect"
import { encodeText, variantsOf } from "#common/encoding/encode.ts"
import { type Encoding, guess } from "#common/encoding/encoding.ts"
import { ToolCallError } from "#server/tool/call-error.ts"

/** Everything besides the text that is needed to write a file back the same way. */
export interface TextFormat {
  readonly encoding: Encoding | "gbk"
  /** Whether the file begins with a byte-order mark. */
  readonly bom: boolean
  readonly lineEnding: "\n" | "\r\n"
  /** Set if the encoding is only a guess: then only characters that the file already contains may be written. */
  readonly characters?: ReadonlySet<string>
}

export interface TextFile {
  /** Without the byte-order mark. If all lines end with "\r\n", they end with "\n" here. */
  readonly text: string
  readonly format: TextFormat
}

/** The format of new files. */
export const newFile: TextFormat = { encoding: "utf-8", bom: false, lineEnding: "\n" }

/** Fails if `encode` could not restore the same bytes. */
export function decode(bytes: Uint8Array): Effect.Effect<TextFile, ToolCallError> {
  const { encoding: guessed, isDoubtful = false } = guess(bytes)
  const whole = toText(bytes, guessed)
  if (whole.includes("\0")) {
    return new ToolCallError({
      reason: "binary",
      message: "This is no text file. Changing it as text would damage it: run a program that understands its format."
    })
  }
  const encoding = variantsOf(guessed).find((each) => encodeText(whole, each).equals(bytes))
  if (encoding === undefined) {
    return new ToolCallError({
      reason: "encoding",
      message: `The file holds bytes that are no ${guessed} text. Changing it as text would damage it.`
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

/** Fails if the encoding lacks a character. A byte-order mark in the text is kept even if the format has none. */
export function encode(text: string, format: TextFormat): Effect.Effect<Uint8Array, ToolCallError> {
  const { encoding, characters } = format
  const uncertainCharacter = characters && [...new Set(text)].find((one) => one > "\x7F" && !characters.has(one))
  if (uncertainCharacter !== undefined) {
    return new ToolCallError({
      reason: "encoding",
      message: `Nobody can tell for certain in which encoding the file is, so that ${JSON.stringify(uncertainCharacter)} could become unreadable in it. Nothing was written. Ask the user for the encoding, and convert the file to UTF-8 with a command first.`
    })
  }
  const plain = splitBom(text)
  const lines = format.lineEnding === "\r\n" ? plain.text.replace(/\r?\n/g, "\r\n") : plain.text
  const whole = joinBom(lines, format.bom || plain.bom)
  const bytes = encodeText(whole, encoding)
  if (toText(bytes, encoding) === whole) return Effect.succeed(bytes)
  const missingCharacter = [...new Set(whole)].find(
    (character) => toText(encodeText(character, encoding), encoding) !== character
  )
  return new ToolCallError({
    reason: "encoding",
    message: `The file is ${encoding} text, which cannot hold the character ${JSON.stringify(missingCharacter)}. Nothing was written. Use another character, or ask the user whether to convert the file to UTF-8 with a command first.`
  })
}

/** Converts the line endings of a new text to those that `decode` returns for this format. */
export const withPlainLineEnds = (text: string, { lineEnding }: TextFormat) =>
  lineEnding === "\r\n" ? text.replaceAll("\r\n", "\n") : text

/** Removes all byte-order marks at the beginning. */
export function splitBom(text: string) {
  const plain = text.replace(/^\uFEFF+/, "")
  return { bom: plain.length < text.length, text: plain }
}

const joinBom = (text: string, bom: boolean) => (bom ? "\uFEFF" : "") + splitBom(text).text

const toText = (bytes: Uint8Array, encoding: string) => new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes)
