// Decodes and encodes file names. They are bytes, and need not be valid UTF-8.

import { isUtf8 } from "node:buffer"

/**
 * Old archives may contain file names in GBK. Their bytes are decoded to lone surrogates, which survive JSON and can be
 * encoded to the same bytes again.
 */
export function decodeName(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString()
  const segment = (text: string) => {
    const segmentBytes = Buffer.from(text, "latin1")
    if (isUtf8(segmentBytes)) return segmentBytes.toString()
    return text.replaceAll(/[\x80-\xff]/g, (byte) => String.fromCharCode(0xdc00 + byte.charCodeAt(0)))
  }
  return bytes.toString("latin1").split("/").map(segment).join("/")
}

export function encodeName(name: string): Buffer {
  if (name.isWellFormed()) return Buffer.from(name)
  return Buffer.concat(
    Array.from(name, (character) =>
      character.isWellFormed() ? Buffer.from(character) : Buffer.of(character.charCodeAt(0) & 0xff)
    )
  )
}

/**
 * Returns a path for Node's file functions. It is a string where possible: on Windows, a Buffer can't name a path of more
 * than 260 characters.
 */
export const toPath = (path: string) => (path.isWellFormed() ? path : encodeName(path))
