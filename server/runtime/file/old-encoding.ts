// Encodes text in encodings whose characters have one or two bytes. Node can only decode them.

import type { OldEncoding } from "#common/encoding/encoding.ts"

/** Replaces characters that the encoding lacks by question marks. */
export function encodeOldText(text: string, encoding: OldEncoding): Buffer {
  const table = tables.get(encoding) ?? makeTable(encoding)
  tables.set(encoding, table)
  const bytes: number[] = []
  for (const character of text) {
    const code = character <= "\x7F" ? character.charCodeAt(0) : (table.get(character) ?? 0x3f)
    if (code > 0xff) bytes.push(code >> 8)
    bytes.push(code & 0xff)
  }
  return Buffer.from(bytes)
}

const tables = new Map<OldEncoding, ReadonlyMap<string, number>>()

/** Builds the table with Node's decoder, from all single bytes and pairs. Each is on a line of its own, as some are invalid. */
function makeTable(encoding: OldEncoding) {
  const codes = Array.from({ length: 0x80 }, (_, index) => 0x80 + index)
  for (let lead = 0x81; lead <= 0xfe; lead++) {
    for (let trail = 0x40; trail <= 0xfe; trail++) codes.push((lead << 8) | trail)
  }
  const lines = new TextDecoder(encoding)
    .decode(Uint8Array.from(codes.flatMap((code) => [...(code > 0xff ? [code >> 8] : []), code & 0xff, 0x0a])))
    .split("\n")
  const codeByCharacter = new Map<string, number>()
  for (const [index, code] of codes.entries()) {
    const character = lines[index]!
    if (character === "\uFFFD" || isUnusedCode(encoding, code) || codeByCharacter.has(character)) continue
    codeByCharacter.set(character, code)
  }
  return codeByCharacter
}

/** Some characters have two codes, of which programs write only one. It is mostly the first. */
const isUnusedCode = (encoding: OldEncoding, code: number) =>
  (encoding === "big5" && (code === 0xa2cc || code === 0xa2ce)) ||
  (encoding === "shift_jis" && code >= 0xed00 && code <= 0xeeff)
