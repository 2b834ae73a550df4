// What the first bytes of a file tell, whatever its name says.

/** The formats of before 2007, and the envelope of a newer file that has a password. */
const CONTAINER = [0xd0, 0xcf, 0x11, 0xe0]

export const isContainer = (bytes: Uint8Array) => CONTAINER.every((byte, index) => bytes[index] === byte)

/** In some encoding. */
export function isText(bytes: Uint8Array) {
  const [first, second] = bytes
  const isMarked = (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff)
  return isMarked || !bytes.subarray(0, 512).some((byte) => byte < 9 || (byte > 13 && byte < 32))
}
