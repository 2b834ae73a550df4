// Whether a loaded file is what it claims to be. Only its ends are read.

import { open } from "node:fs/promises"
import type { ResearchFormat } from "#common/bridge/browser.ts"
import { isWholeMedia, readAt } from "#desktop/browser/downloads/media.ts"
import { say } from "#desktop/local/say.ts"

export const MAX_BYTES = 500 * 1024 * 1024
/** No paper, film or archive is smaller. A list of references is. */
const LEAST_BYTES = 1024
export const SIZE_ERROR = say("downloadSize")

const ARCHIVE = /\.(zip|docx|xlsx|pptx|odt|ods|odp|epub)$/i
const MEDIA = /\.(mp4|m4v|mov|m4a)$/i
const MEDIA_TYPE = /^(video|audio)\/(mp4|quicktime)(;|$)/i

/** Rejects with what the user and the agent are told. */
export async function inspectDownloadFile(
  name: string,
  path: string,
  type: string
): Promise<{ bytes: number; format: ResearchFormat }> {
  await using file = await open(path)
  const { size: bytes } = await file.stat()
  if (bytes === 0 || bytes > MAX_BYTES) throw new Error(SIZE_ERROR)
  const head = await readAt(file, 0, 512)
  const tail = await readAt(file, Math.max(bytes - 4096, 0), 4096)

  const isPage =
    /<!doctype html|<html|<head|<body/i.test(head.toString()) || /html/i.test(type) || /\.html?$/i.test(name)
  if (isPage) throw new Error(say("downloadPage"))

  const isPdf = head.toString("latin1").startsWith("%PDF-")
  const isNamedPdf = /\.pdf$/i.test(name) || /pdf/i.test(type)
  const isMedia = MEDIA.test(name) || MEDIA_TYPE.test(type)
  const isArchive = head.toString("latin1").startsWith("PK")
  if (bytes < LEAST_BYTES && (isPdf || isNamedPdf || isMedia || isArchive || ARCHIVE.test(name)))
    throw new Error(SIZE_ERROR)

  if (isPdf && !tail.includes("%%EOF")) throw new Error(say("downloadCut"))
  if (isPdf) return { bytes, format: "pdf" }
  if (isNamedPdf) throw new Error(say("downloadNoPdf"))
  if (isMedia) {
    if (!(await isWholeMedia(file, bytes))) throw new Error(say("downloadMedia"))
    return { bytes, format: /\.m4a$/i.test(name) || /^audio\//i.test(type) ? "audio" : "video" }
  }
  if (isArchive && !ARCHIVE.test(name)) throw new Error(say("downloadArchive"))
  return { bytes, format: isArchive ? "archive" : "unknown" }
}
