// Which files can be attached, and with which type they are sent to the model.

import { documentType } from "#common/document/format.ts"
import { mediaTypes } from "#common/media-type.ts"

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
  const isText = textMimes.has(declared) || /^text\/|\+(json|xml)$/.test(declared) || (await looksLikeText(file))
  // Last, because databases export tables of HTML as ".xls", and Graphviz uses ".dot".
  return isText ? "text/plain" : documentType(file.name)?.mime
}

/** Converts text to UTF-8. Chinese Windows programs write GB18030 or Big5, and spreadsheets UTF-16. */
export async function toUtf8(file: Blob, chineseEncoding: "gb18030" | "big5" = "gb18030") {
  const bytes = new Uint8Array(await file.arrayBuffer())
  if (decode(bytes, "utf-8") !== undefined) return file
  const markedEncoding = { "255,254": "utf-16le", "254,255": "utf-16be" }[bytes.slice(0, 2).join()]
  const text = decode(bytes, markedEncoding ?? chineseEncoding) ?? decode(bytes, "gb18030") ?? decodeLeniently(bytes)
  return new Blob([text], { type: "text/plain" })
}

async function looksLikeText(file: File) {
  const sample = new Uint8Array(await file.slice(0, SAMPLE_BYTES).arrayBuffer())
  const controls = sample.filter((byte) => byte < 9 || (byte > 13 && byte < 32))
  return !sample.includes(0) && (sample.length === 0 || controls.length / sample.length <= MAX_CONTROL_SHARE)
}

function decode(bytes: Uint8Array, encoding: string) {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes)
  } catch {
    // The decoder throws if the bytes are not in its encoding.
    return undefined
  }
}

/** Decodes either UTF-8 with a few broken characters, such as a truncated log, or a Western code page. */
function decodeLeniently(bytes: Uint8Array) {
  const text = new TextDecoder().decode(bytes)
  const broken = text.match(/\uFFFD/g)?.length ?? 0
  const nonASCII = text.match(/\P{ASCII}/gu)?.length ?? 0
  return broken * 10 < nonASCII ? text : new TextDecoder("windows-1252").decode(bytes)
}
