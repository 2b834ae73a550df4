import { posix } from "node:path"
import type { LatexUpload } from "#common/latex/records.ts"

const mimeTypes: Record<string, string> = {
  ".tex": "text/x-tex",
  ".cls": "text/x-tex",
  ".sty": "text/x-tex",
  ".bbl": "text/x-tex",
  ".bib": "text/x-bibtex",
  ".bst": "text/plain",
  ".txt": "text/plain",
  ".csv": "text/csv",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".svg": "image/svg+xml",
  ".eps": "application/postscript",
  ".pdf": "application/pdf"
}

export const uploadOf = (path: string, bytes: Uint8Array<ArrayBuffer>): LatexUpload => ({
  path,
  name: posix.basename(path),
  mimeType: mimeTypes[posix.extname(path).toLowerCase()] ?? "",
  bytes
})
