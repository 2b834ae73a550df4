// Which files can be attached, and with which type they are sent to the model.

import { documentType } from "#common/document/format.ts"
import { guessEncoding } from "#common/encoding/encoding.ts"
import { mediaTypes } from "#common/file-name/media-type.ts"
import { isEncodedDocument } from "#common/old-office/signature.ts"

const directMimes = new Set(mediaTypes.values())

const textMimes = new Set(
  ["json", "xml", "yaml", "x-yaml", "toml", "javascript", "sql", "x-sh", "x-tex", "x-latex", "x-bibtex"].map(
    (subtype) => `application/${subtype}`
  )
)

const SAMPLE_BYTES = 4096
const MAX_CONTROL_SHARE = 0.3

/**
 * Returns an image type, "application/pdf", the type of an office file or "text/plain", or undefined for an unsupported
 * file.
 */
export async function attachmentMime(file: File) {
  const declared = file.type.replace(/;.*/s, "").trim().toLowerCase()
  if (directMimes.has(declared)) return declared
  const mimeOfName = mediaTypes.get(/\.([^.]*)$/.exec(file.name)?.[1]?.toLowerCase() ?? "")
  if (mimeOfName && (!declared || declared === "application/octet-stream")) return mimeOfName
  const document = documentType(file.name)
  const start = new Uint8Array(await file.slice(0, SAMPLE_BYTES).arrayBuffer())
  if (document?.format === "word" && isEncodedDocument(start)) return document.mime
  const isText = textMimes.has(declared) || /^text\/|\+(json|xml)$/.test(declared) || looksLikeText(start)
  // Last, because databases export tables of HTML as ".xls", and Graphviz uses ".dot".
  return isText ? "text/plain" : document?.mime
}

/** Converts text to UTF-8. `chineseEncoding` is used for short texts that could be in several encodings. */
export async function toUtf8(file: Blob, chineseEncoding: "gb18030" | "big5" = "gb18030") {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const encoding = guessEncoding(bytes, chineseEncoding)
  const text = new TextDecoder(encoding).decode(bytes)
  return encoding === "utf-8" && !text.includes("\uFFFD") ? file : new Blob([text], { type: "text/plain" })
}

function looksLikeText(sample: Uint8Array) {
  if (guessEncoding(sample).startsWith("utf-16")) return true
  const controls = sample.filter((byte) => byte < 9 || (byte > 13 && byte < 32))
  return !sample.includes(0) && (sample.length === 0 || controls.length / sample.length <= MAX_CONTROL_SHARE)
}
