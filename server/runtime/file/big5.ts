// Encodes text in Big5, which older programs in Taiwan and Hong Kong use. Node can only decode it.

/** Replaces characters that Big5 lacks by question marks. */
export function encodeBig5(text: string): Buffer {
  table ??= makeTable()
  const bytes: number[] = []
  for (const character of text) {
    const code = character <= "\x7F" ? character.charCodeAt(0) : (table.get(character) ?? 0x3f)
    if (code > 0xff) bytes.push(code >> 8)
    bytes.push(code & 0xff)
  }
  return Buffer.from(bytes)
}

let table: ReadonlyMap<string, number> | undefined

/** Builds the table with Node's decoder, from all pairs of bytes. Each is on a line of its own, as some are invalid. */
function makeTable() {
  const codes: number[] = []
  for (let lead = 0x81; lead <= 0xfe; lead++) {
    for (let trail = 0x40; trail <= 0xfe; trail++) if (trail < 0x7f || trail > 0xa0) codes.push((lead << 8) | trail)
  }
  const lines = new TextDecoder("big5")
    .decode(Uint8Array.from(codes.flatMap((code) => [code >> 8, code & 0xff, 0x0a])))
    .split("\n")
  const codeByCharacter = new Map<string, number>()
  for (const [index, code] of codes.entries()) {
    const character = lines[index]!
    // Duplicate codes for 十 and 卅, which no program writes.
    if (character === "\uFFFD" || code === 0xa2cc || code === 0xa2ce || codeByCharacter.has(character)) continue
    codeByCharacter.set(character, code)
  }
  return codeByCharacter
}
