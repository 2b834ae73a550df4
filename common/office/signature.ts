// Detects the type of a file by its first bytes, whatever its name is.

/** Formats from before 2007, and newer files that are encrypted with a password. */
const CONTAINER = [0xd0, 0xcf, 0x11, 0xe0]
const ZIP = [0x50, 0x4b, 0x03, 0x04]

export const isOleContainer = (bytes: Uint8Array) => CONTAINER.every((byte, index) => bytes[index] === byte)

export const isZip = (bytes: Uint8Array) => ZIP.every((byte, index) => bytes[index] === byte)

/** Whether the bytes look like text, in any encoding. */
export function isText(bytes: Uint8Array) {
  const [first, second] = bytes
  const isMarked = (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff)
  return isMarked || !bytes.subarray(0, 512).some((byte) => byte < 9 || (byte > 13 && byte < 32))
}
