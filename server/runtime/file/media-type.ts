// Detects the media type of images and PDFs by their first bytes, because names and headers are often wrong.

/** Providers reject a request with any other image type, and so every later request of the conversation. */
export const IMAGE_MIMES = ["image/png", "image/jpeg", "image/gif", "image/webp"]

export const PDF_MIME = "application/pdf"

/** The file types that models can view. */
export const ATTACHMENT_MIMES = [...IMAGE_MIMES, PDF_MIME]

/** The length of the longest signature. */
export const SIGNATURE_BYTES = 12

export function sniffAttachmentMime(bytes: Uint8Array, fallback: string) {
  const start = String.fromCharCode(...bytes.subarray(0, SIGNATURE_BYTES))
  return signatures.find(([signature]) => signature.test(start))?.[1] ?? fallback
}

/** Programs look for the beginning of a PDF in so many bytes: downloads can have lines before it. */
export const PDF_HEADER_BYTES = 1024

export const isPdf = (bytes: Uint8Array) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.length, PDF_HEADER_BYTES)).includes("%PDF-")

const signatures = [
  [/^\x89PNG\r\n\cZ\n/, "image/png"],
  [/^\xFF\xD8\xFF/, "image/jpeg"],
  [/^GIF8/, "image/gif"],
  [/^BM/, "image/bmp"],
  [/^%PDF-/, PDF_MIME],
  [/^RIFF.{4}WEBP/s, "image/webp"],
  [/^.{4}ftyp(hei.|hev.|mif1|msf1)/s, "image/heic"]
] as const
