// Detects the kind of a file from its first bytes, or else from its name.

import { extname } from "node:path"
import { type DocumentFormat, documentType } from "#common/document/format.ts"
import { guessEncoding } from "#common/encoding/encoding.ts"
import { fileTypeOf } from "#common/file-name/file-type.ts"
import { isEncodedDocument } from "#common/old-office/signature.ts"
import { ATTACHMENT_MIMES, isPdf, PDF_MIME, sniffAttachmentMime } from "#server/runtime/file/media-type.ts"
import { mimeType } from "#server/runtime/file/path.ts"

export const SAMPLE_BYTES = 4096

type FileKind =
  /** An image or a PDF, which models can view. */
  | { readonly type: "media"; readonly mime: string }
  /** An office file, of which models can read the text, or a damaged PDF. */
  | { readonly type: "document"; readonly format: DocumentFormat; readonly mime: string }
  /** A format that only other programs can show, such as video. */
  | { readonly type: "artifact" }
  | { readonly type: "binary" }
  | { readonly type: "text" }

export function fileKind(path: string, sample: Uint8Array): FileKind {
  // The short signatures of other formats prove little: a table may begin with "BMI", like a bitmap with "BM".
  const mime = sniffAttachmentMime(sample, "")
  if (ATTACHMENT_MIMES.includes(mime)) return { type: "media", mime }
  if (mimeType(path) === PDF_MIME && isPdf(sample)) return { type: "media", mime: PDF_MIME }
  const isBinary = isBinaryFile(path, sample)
  const document = documentType(path)
  // Graphviz uses ".dot" too, and websites save HTML as ".doc".
  if (document?.format === "word" && !isBinary && !isEncodedDocument(sample)) return { type: "text" }
  // Reading a PDF without its beginning mostly fails, and the error says that it is damaged.
  if (document) return { type: "document", ...document }
  if (isArtifact(path)) return { type: "artifact" }
  return { type: isBinary ? "binary" : "text" }
}

/** Whether no program could open this text under this name, such as plain text in a ".docx" file. */
export const isUnopenable = (path: string, text: string) =>
  fileTypeOf(path)?.isZip || (mimeType(path) === PDF_MIME && !text.startsWith("%PDF-"))

/** What the pages show and no model takes. */
function isArtifact(path: string) {
  const { preview = "", mime = "" } = fileTypeOf(path) ?? {}
  const isMedia = ["document", "archive", "image", "tiff", "audio", "video"].includes(preview)
  return isMedia && ![...ATTACHMENT_MIMES, "image/svg+xml"].includes(mime)
}

function isBinaryFile(path: string, sample: Uint8Array) {
  if (BINARY_EXTENSIONS.has(extname(path).toLowerCase())) return true
  if (guessEncoding(sample).startsWith("utf-16")) return false
  const controls = sample.reduce((count, byte) => count + (byte < 9 || (byte > 13 && byte < 32) ? 1 : 0), 0)
  return sample.includes(0) || controls > sample.length * 0.3
}

const BINARY_EXTENSIONS = new Set(
  ".zip .tar .gz .exe .dll .so .class .jar .war .7z .bin .dat .obj .o .a .lib .wasm .pyc .pyo".split(" ")
)
