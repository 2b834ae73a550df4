// The hash function of old Office files, which browsers lack.

const SHIFTS = [
  [7, 12, 17, 22],
  [5, 9, 14, 20],
  [4, 11, 16, 23],
  [6, 10, 15, 21]
] as const
/** The factor and the offset that choose the word for each step of a round. */
const WORDS = [
  [1, 0],
  [5, 1],
  [3, 5],
  [7, 0]
] as const
const BLOCK_BYTES = 64
/** The last block ends with the length of the text, after a mark of one byte and zeros. */
const [MARK_BYTES, LENGTH_BYTES] = [1, 8]

export function md5(bytes: Uint8Array) {
  const blockCount = Math.ceil((bytes.length + MARK_BYTES + LENGTH_BYTES) / BLOCK_BYTES)
  const padded = new Uint8Array(blockCount * BLOCK_BYTES)
  padded.set(bytes)
  padded[bytes.length] = 0x80
  const view = new DataView(padded.buffer)
  view.setBigUint64(padded.length - LENGTH_BYTES, BigInt(bytes.length) * 8n, true)
  const state = new Uint32Array([0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476])
  for (let block = 0; block < padded.length; block += BLOCK_BYTES) {
    let [a = 0, b = 0, c = 0, d = 0] = state
    for (let step = 0; step < 64; step++) {
      const round = step >> 4
      const [factor, offset] = WORDS[round]!
      const word = view.getUint32(block + ((step * factor + offset) % 16) * 4, true)
      const mixed = [(b & c) | (~b & d), (b & d) | (c & ~d), b ^ c ^ d, c ^ (b | ~d)][round]!
      const sum = (a + mixed + word + Math.floor(Math.abs(Math.sin(step + 1)) * 2 ** 32)) | 0
      const shift = SHIFTS[round]![step % 4]!
      ;[a, b, c, d] = [d, (b + ((sum << shift) | (sum >>> (32 - shift)))) | 0, b, c]
    }
    state.set([state[0]! + a, state[1]! + b, state[2]! + c, state[3]! + d])
  }
  return new Uint8Array(state.buffer)
}
