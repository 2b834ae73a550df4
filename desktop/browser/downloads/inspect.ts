// Checks whether a downloaded file is complete and has the expected format. Reads only its beginning and its end.

import { type FileHandle, open } from "node:fs/promises"
import type { ResearchFormat } from "#common/bridge/browser.ts"
import { documentType } from "#common/document/format.ts"
import { fileTypeOf } from "#common/file-name/file-type.ts"
import { messageText } from "#common/native/message-text.ts"

export const MAX_BYTES = 500 * 1024 * 1024
/** The minimum size of PDFs, media and archives. Other files, such as references, can be smaller. */
const MIN_BYTES = 1024
export const SIZE_ERROR = messageText("local.downloadSize")

const MEDIA = /\.(mp4|m4v|mov|m4a)$/i
const MEDIA_TYPE = /^(video|audio)\/(mp4|quicktime)(;|$)/i

/** Rejects with an error message for the user and the agent. */
export async function inspectDownloadFile(
  name: string,
  path: string,
  type: string
): Promise<{ bytes: number; format: ResearchFormat }> {
  await using file = await open(path)
  const { size: bytes } = await file.stat()
  if (bytes === 0 || bytes > MAX_BYTES) throw new Error(SIZE_ERROR)
  const head = await readAt(file, 0, 1024)
  const tail = await readAt(file, Math.max(bytes - 4096, 0), 4096)

  const isPage =
    /<!doctype html|<html|<head|<body/i.test(head.toString("utf8", 0, 512)) ||
    /html/i.test(type) ||
    /\.html?$/i.test(name)
  if (isPage) throw new Error(messageText("local.downloadPage"))

  const isNamedPdf = /\.pdf$/i.test(name) || /pdf/i.test(type)
  // Some servers send a few lines before the PDF, which all programs skip.
  const isPdf = head.toString("latin1").startsWith("%PDF-") || (isNamedPdf && head.includes("%PDF-"))
  const isMedia = MEDIA.test(name) || MEDIA_TYPE.test(type)
  const isArchive = head.toString("latin1").startsWith("PK")
  if (bytes < MIN_BYTES && (isPdf || isNamedPdf || isMedia || isArchive || fileTypeOf(name)?.isZip))
    throw new Error(SIZE_ERROR)

  if (isPdf && !tail.includes("%%EOF")) throw new Error(messageText("local.downloadCut"))
  if (isPdf) return { bytes, format: "pdf" }
  if (isNamedPdf) throw new Error(messageText("local.downloadNoPdf"))
  if (isMedia) {
    if (!(await isWholeMedia(file, bytes))) throw new Error(messageText("local.downloadMedia"))
    return { bytes, format: /\.m4a$/i.test(name) || /^audio\//i.test(type) ? "audio" : "video" }
  }
  if (isArchive && !fileTypeOf(name)?.isZip && !documentType(name))
    throw new Error(messageText("local.downloadArchive"))
  return { bytes, format: isArchive ? "archive" : "unknown" }
}

const MAX_BOXES = 10_000
/** A box begins with its length and its type. If it is long, its length follows in eight more bytes. */
const BOX_HEAD_BYTES = 8
const LONG_BOX_HEAD_BYTES = 16

/** Checks the structure of an MP4 file: a sequence of boxes with their lengths, some of which are required. */
async function isWholeMedia(file: FileHandle, size: number) {
  const types = new Set<string>()
  let count = 0
  for (let offset = 0; offset < size;) {
    if (++count > MAX_BOXES) return false
    const head = await readAt(file, offset, LONG_BOX_HEAD_BYTES)
    if (head.length < BOX_HEAD_BYTES) return false
    const short = head.readUInt32BE()
    const isLong = short === 1
    const headBytes = isLong ? LONG_BOX_HEAD_BYTES : BOX_HEAD_BYTES
    if (head.length < headBytes) return false
    // 0 means that the box extends to the end of the file.
    const length = isLong ? Number(head.readBigUInt64BE(BOX_HEAD_BYTES)) : short || size - offset
    if (!Number.isSafeInteger(length) || length < headBytes || length > size - offset) return false
    types.add(head.toString("latin1", 4, 8))
    offset += length
  }
  return types.has("moov") && types.has("mdat") && (types.has("ftyp") || types.has("wide"))
}

async function readAt(file: FileHandle, position: number, length: number) {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}
