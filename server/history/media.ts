import type { FilePart } from "#common/records/message.ts"
import {
  ATTACHMENT_MIMES,
  isPdf,
  PDF_HEADER_BYTES,
  PDF_MIME,
  SIGNATURE_BYTES,
  sniffAttachmentMime
} from "#server/runtime/file/media-type.ts"

/**
 * Returns a picture or PDF in the toolkit's format, and undefined for types that providers reject. The text of other
 * files was added when they were attached.
 */
export function mediaIn({ mime, url, filename }: Pick<FilePart, "mime" | "url" | "filename">) {
  const [head, data] = url.split(";base64,", 2)
  if (data === undefined || !head?.startsWith("data:")) return undefined
  if (!mime.startsWith("image/") && mime !== PDF_MIME) return undefined
  // Providers reject a picture whose media type doesn't match its content.
  const mediaType = sniffAttachmentMime(Buffer.from(data.slice(0, 2 * SIGNATURE_BYTES), "base64"), mime)
  if (!ATTACHMENT_MIMES.includes(mediaType)) return undefined
  if (mediaType === PDF_MIME && !isPdf(Buffer.from(data.slice(0, 2 * PDF_HEADER_BYTES), "base64"))) return undefined
  const content = { type: "data" as const, data }
  return { type: "file" as const, mediaType, data: content, ...(filename !== undefined && { filename }) }
}
