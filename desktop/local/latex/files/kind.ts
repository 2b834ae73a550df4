// Distinguishes texts, which can be edited, from assets, which are stored unchanged.

import { isUtf8 } from "node:buffer"
import { posix } from "node:path"
import { MEBIBYTE } from "#desktop/local/http/body.ts"

export type FileKind = "text" | "asset" | "directory"

/** A larger file is data, not a text to edit. */
export const MAX_TEXT_BYTES = 8 * MEBIBYTE

/** These are assets even if the content is plain text, as in SVG and EPS. */
const ASSET_TYPES = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".bmp", "image/bmp"],
  [".tif", "image/tiff"],
  [".tiff", "image/tiff"],
  [".svg", "image/svg+xml"],
  [".eps", "application/postscript"],
  [".pdf", "application/pdf"]
])

export function kindOf(path: string, content: Uint8Array): FileKind {
  const isText = canBeText(path, content) && isUtf8(content) && !content.includes(0)
  return isText ? "text" : "asset"
}

export const canBeText = (path: string, content: Uint8Array) => !assetTypeOf(path) && content.length <= MAX_TEXT_BYTES

export const mimeTypeOf = ({ path, kind }: { path: string; kind: FileKind }) =>
  kind === "text" ? "text/plain" : (assetTypeOf(path) ?? "application/octet-stream")

/** Keeps a byte order mark. TextDecoder drops it by default, so it would be lost at the next save. */
export const decodeText = (content: Uint8Array) => new TextDecoder("utf-8", { ignoreBOM: true }).decode(content)

const assetTypeOf = (path: string) => ASSET_TYPES.get(posix.extname(path).toLowerCase())
