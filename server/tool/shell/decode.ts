// Programs print in the encoding of their files. For older Chinese ones that is GB18030, also amid lines in UTF-8.

import { isUtf8 } from "node:buffer"
import { Stream } from "effect"
import { guessEncoding } from "#server/runtime/file/encoding.ts"

/** A word of this length is passed on as it is. */
const maxHeldBytes = 1024 * 1024

export const decodeOutput = <E, R>(bytes: Stream.Stream<Uint8Array, E, R>): Stream.Stream<string, E, R> =>
  Stream.mapAccum(
    bytes,
    (): Buffer => Buffer.alloc(0),
    (held, chunk) => {
      const all = Buffer.concat([held, chunk])
      const end = isUtf8(all) || all.length > maxHeldBytes ? all.length : wholeCharacters(all)
      return [all.subarray(end), end === 0 ? [] : [decode(all.subarray(0, end))]]
    },
    { onHalt: (held) => (held.length === 0 ? [] : [decode(held)]) }
  )

/** A blank or a line end is part of no other character, in either encoding. */
const wholeCharacters = (bytes: Buffer) => bytes.findLastIndex((byte) => byte <= 0x20) + 1

function decode(bytes: Buffer) {
  if (isUtf8(bytes)) return bytes.toString()
  const lines = bytes
    .toString("latin1")
    .split("\n")
    .map((line) => Buffer.from(line, "latin1"))
  const guess = guessEncoding(
    Buffer.concat([Buffer.from("\n"), ...lines.filter((line) => !isUtf8(line)), Buffer.from("\n")])
  )
  const other = new TextDecoder(guess)
  return lines.map((line) => (isUtf8(line) ? line.toString() : other.decode(line))).join("\n")
}
