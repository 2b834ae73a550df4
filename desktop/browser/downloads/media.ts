import type { FileHandle } from "node:fs/promises"

const MAX_BOXES = 10_000

/** A film or recording is a row of boxes, each with its length. Rejects when the row breaks off or lacks one. */
export async function inspectMediaContainer(file: FileHandle, size: number) {
  const types = new Set<string>()
  let count = 0
  for (let offset = 0; offset < size;) {
    if (++count > MAX_BOXES) throw new Error("音视频容器过于复杂，无法安全校验")
    const head = await readAt(file, offset, 16)
    if (head.length < 8) throw new Error("音视频容器头不完整")
    const short = head.readUInt32BE()
    const isLong = short === 1
    if (isLong && head.length < 16) throw new Error("音视频容器头不完整")
    // 0 stands for the rest of the file.
    const length = isLong ? Number(head.readBigUInt64BE(8)) : short || size - offset
    if (!Number.isSafeInteger(length) || length < (isLong ? 16 : 8) || length > size - offset)
      throw new Error("音视频容器长度异常，文件可能不完整")
    types.add(head.toString("latin1", 4, 8))
    offset += length
  }
  const isWhole = types.has("moov") && types.has("mdat") && (types.has("ftyp") || types.has("wide"))
  if (!isWhole) throw new Error("音视频缺少文件类型、元数据或媒体数据，不能确认有效容器")
}

export async function readAt(file: FileHandle, position: number, length: number) {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}
