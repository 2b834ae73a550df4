import type { ParseError } from "jsonc-parser"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { extensionOf } from "#common/file-name/file-type.ts"
import { MAX_SHOWN_BYTES } from "#common/limits.ts"

export interface ArtifactContent {
  type: "text" | "binary"
  content: string
  /** Size of a file that is too large, whose content the server has left out. */
  omittedSize?: number | undefined
  encoding?: "base64" | undefined
  mimeType?: string | undefined
}

/** Throws an error with the message "size" or "encoding". */
export function artifactBytes({ type, content, omittedSize, encoding }: ArtifactContent) {
  if (omittedSize !== undefined) throw new Error("size")
  const base64 = encoding === "base64"
  if (content.length > (base64 ? Math.ceil(MAX_SHOWN_BYTES / 3) * 4 : MAX_SHOWN_BYTES)) throw new Error("size")
  if (type === "binary" && !base64) throw new Error("encoding")
  const bytes = base64 ? Uint8Array.fromBase64(content) : new TextEncoder().encode(content)
  if (bytes.length > MAX_SHOWN_BYTES) throw new Error("size")
  return bytes
}

/** The server sends text in an old encoding as binary. */
export const textOfFile = (file: ArtifactContent) =>
  file.type === "text" && !file.encoding ? file.content : decodeAnyEncoding(artifactBytes(file))

/** Indents JSON, JSON Lines or JSON with comments. Rejects if any part of it doesn't parse. */
export async function artifactJSON(text: string, path: string) {
  const extension = extensionOf(path)
  if (extension === "jsonc") return formatJSON(await parseWithComments(text))
  if (extension !== "jsonl" && extension !== "ndjson") return formatJSON(parseExactly(text))
  const lines = text.split(/\r?\n/).filter((line) => line.trim())
  return lines.map((line) => formatJSON(parseExactly(line))).join("\n\n")
}

export const toDataURL = (content: Blob, type: string) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(new Blob([content], { type }))
  })

/** Keeps numbers as they are written: an identifier of 18 digits would be rounded to another. */
const parseExactly = (text: string): unknown =>
  JSON.parse(text, (_, value: unknown, { source }) =>
    typeof value === "number" && source && source !== String(value) ? JSON.rawJSON(source) : value
  )

async function parseWithComments(text: string) {
  const { parse } = await import("jsonc-parser")
  const errors: ParseError[] = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true })
  if (errors.length > 0) throw new Error("json")
  return value
}

const formatJSON = (value: unknown) => JSON.stringify(value, null, 2)
