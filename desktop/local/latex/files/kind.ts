// Distinguishes texts, which can be edited, from assets, which are stored unchanged.

import { isUtf8 } from "node:buffer"
import { fileTypeOf } from "#common/file-name/file-type.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"

export type FileKind = "text" | "asset" | "directory"

/** A larger file is data, not a text to edit. */
export const MAX_TEXT_BYTES = 8 * MEBIBYTE

export function kindOf(path: string, content: Uint8Array): FileKind {
  const isText = canBeText(path, content) && isUtf8(content) && !content.includes(0)
  return isText ? "text" : "asset"
}

export const canBeText = (path: string, content: Uint8Array) => !assetTypeOf(path) && content.length <= MAX_TEXT_BYTES

export const mimeTypeOf = ({ path, kind }: { path: string; kind: FileKind }) =>
  kind === "text" ? "text/plain" : (assetTypeOf(path) ?? "application/octet-stream")

/** Keeps a byte order mark. TextDecoder drops it by default, so it would be lost at the next save. */
export const decodeText = (content: Uint8Array) => new TextDecoder("utf-8", { ignoreBOM: true }).decode(content)

/** Pictures and PDFs are assets even if their content is plain text, as in SVG and EPS. */
function assetTypeOf(path: string) {
  const { kind = "", mime } = fileTypeOf(path) ?? {}
  return ["Image", "Pdf"].includes(kind) ? mime : undefined
}
