import type { FileHandle } from "node:fs/promises"

const MAX_BOXES = 10_000

/** A film or recording is a row of boxes, each with its length. It may not break off or lack one. */
export async function isWholeMedia(file: FileHandle, size: number) {
  const types = new Set<string>()
  let count = 0
  for (let offset = 0; offset < size;) {
    if (++count > MAX_BOXES) return false
    const head = await readAt(file, offset, 16)
    if (head.length < 8) return false
    const short = head.readUInt32BE()
    const isLong = short === 1
    if (isLong && head.length < 16) return false
    // 0 stands for the rest of the file.
    const length = isLong ? Number(head.readBigUInt64BE(8)) : short || size - offset
    if (!Number.isSafeInteger(length) || length < (isLong ? 16 : 8) || length > size - offset) return false
    types.add(head.toString("latin1", 4, 8))
    offset += length
  }
  return types.has("moov") && types.has("mdat") && (types.has("ftyp") || types.has("wide"))
}

export async function readAt(file: FileHandle, position: number, length: number) {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}
