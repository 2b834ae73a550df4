import { characterCodes } from "#common/encoding/codes.ts"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"

/**
 * Returns the encodings in which a text may have been written that is read as this one. Chinese Windows has a euro sign of
 * its own (0x80), which GB 18030 reads but doesn't write.
 */
export const variantsOf = <Name extends string>(encoding: Name) =>
  encoding === "gb18030" ? ([encoding, "gbk"] as const) : ([encoding] as const)

/** Takes any encoding that `TextDecoder` knows. Replaces characters that it lacks by question marks. */
export function encodeText(text: string, encoding: string): Buffer {
  switch (encoding) {
    case "utf-8":
      return Buffer.from(text)
    case "utf-16le":
      return Buffer.from(text, "utf16le")
    case "utf-16be":
      return Buffer.from(text, "utf16le").swap16()
    case "gb18030":
      return encodeGb18030(text)
    default:
      return encodeOldText(text, encoding)
  }
}

/** Takes encodings whose characters have one or two bytes. */
function encodeOldText(text: string, encoding: string) {
  const codes = characterCodes(encoding)
  const bytes: number[] = []
  for (const character of text) {
    const code = character <= "\x7F" ? character.charCodeAt(0) : (codes.get(character) ?? 0x3f)
    if (code > 0xff) bytes.push(code >> 8)
    bytes.push(code & 0xff)
  }
  return Buffer.from(bytes)
}
