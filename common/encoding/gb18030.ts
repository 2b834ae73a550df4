// Encodes text in GB18030, the Chinese national standard. Node can only decode it.

/** How many sequences of four bytes stand for one UTF-16 unit, and the index of the first one that stands for two. */
const [UNIT_SEQUENCES, FIRST_PAIR] = [39_420, 189_000]

/** Replaces characters that GB18030 lacks by question marks. */
export function encodeGb18030(text: string): Buffer {
  table ??= makeTable()
  const bytes = Buffer.allocUnsafe(text.length * 4)
  let length = 0
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at)
    const point = text.codePointAt(at)!
    if (point > 0xffff) at++
    const code = point > 0xffff ? fourBytes(FIRST_PAIR + point - 0x10000) : unit < 0x80 ? unit : table[unit] || 0x3f
    length = write(bytes, code, length)
  }
  return bytes.subarray(0, length)
}

/** Writes a character of one, two or four bytes and returns the offset after it. */
function write(bytes: Buffer, code: number, at: number) {
  if (code > 0xffff) return bytes.writeUInt32BE(code, at)
  return code > 0xff ? bytes.writeUInt16BE(code, at) : bytes.writeUInt8(code, at)
}

/** Maps each UTF-16 unit to its two or four bytes as one number, or to 0 if there are none. */
let table: Uint32Array | undefined

/** Builds the table with Node's decoder, from all sequences of two and four bytes in order. */
function makeTable() {
  const pairs: number[] = []
  for (let lead = 0x81; lead <= 0xfe; lead++) {
    for (let trail = 0x40; trail <= 0xfe; trail++) if (trail !== 0x7f) pairs.push((lead << 8) | trail)
  }
  const quadruples = Array.from({ length: UNIT_SEQUENCES }, (_, index) => fourBytes(index))
  const codes = [...pairs, ...quadruples]
  const bytes = Buffer.alloc(pairs.length * 2 + quadruples.length * 4)
  codes.reduce((at, code) => write(bytes, code, at), 0)
  const units = new TextDecoder("gb18030").decode(bytes)
  const codeByUnit = new Uint32Array(0x10000)
  // A few characters have two codes. The first one is the common one.
  for (const [index, code] of codes.entries()) codeByUnit[units.charCodeAt(index)] ||= code
  return codeByUnit
}

/** Returns the four-byte sequence with this index as one number. Its bytes have 126, 10, 126 and 10 values. */
function fourBytes(index: number) {
  const fourth = 0x30 + (index % 10)
  const third = 0x81 + (Math.floor(index / 10) % 126)
  const second = 0x30 + (Math.floor(index / (10 * 126)) % 10)
  const first = 0x81 + Math.floor(index / (10 * 126 * 10))
  return first * 0x1000000 + (second << 16) + (third << 8) + fourth
}
