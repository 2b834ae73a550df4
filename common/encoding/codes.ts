// The characters of encodings whose characters have one or two bytes, and their codes. JavaScript can only decode them.

/** Takes any encoding that `TextDecoder` knows. Codes of two bytes are one number. */
export function characterCodes(encoding: string): ReadonlyMap<string, number> {
  const table = tables.get(encoding) ?? makeTable(encoding)
  tables.set(encoding, table)
  return table
}

const tables = new Map<string, ReadonlyMap<string, number>>()

/** Builds the table with the decoder, from all single bytes and pairs. Each is on a line of its own, as some are invalid. */
function makeTable(encoding: string) {
  // The decoder takes it for an encoding of Windows.
  if (encoding === "us-ascii") return new Map<string, number>()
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
const isUnusedCode = (encoding: string, code: number) =>
  (encoding === "big5" && (code === 0xa2cc || code === 0xa2ce)) ||
  (encoding === "shift_jis" && code >= 0xed00 && code <= 0xeeff)
