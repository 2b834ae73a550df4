// Encodes text in encodings whose characters have one or two bytes. Node can only decode them.

import { characterCodes } from "#common/encoding/codes.ts"

/** Replaces characters that the encoding lacks by question marks. */
export function encodeOldText(text: string, encoding: string): Buffer {
  const codes = characterCodes(encoding)
  const bytes: number[] = []
  for (const character of text) {
    const code = character <= "\x7F" ? character.charCodeAt(0) : (codes.get(character) ?? 0x3f)
    if (code > 0xff) bytes.push(code >> 8)
    bytes.push(code & 0xff)
  }
  return Buffer.from(bytes)
}
