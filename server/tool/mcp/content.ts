// Converts the answers of MCP servers to text and attachments for the model.

import { isRecord } from "#common/json.ts"
import { describeLink, type McpResult } from "#server/mcp/catalog.ts"
import { ATTACHMENT_MIMES } from "#server/runtime/file/media-type.ts"
import type { Attachment, ToolResult } from "#server/tool/tool.ts"

/**
 * Applies to the decoded bytes, not to the longer base64 text. A file of exactly this size is
 * still attached.
 */
const MAX_MCP_RESOURCE_BLOB_BYTES = 10 * 1024 * 1024
const unknownMime = "application/octet-stream"

/**
 * Either field may be absent. An empty piece adds nothing to the joined result.
 */
interface Piece {
  readonly text?: string
  readonly attachment?: Attachment
}

export function convertMcpResult({ content, metadata = {} }: McpResult): ToolResult {
  const pieces = content.flatMap((item): readonly Piece[] => {
    if (item.type === "text") return [{ text: item.text }]
    if (item.type === "image") return [{ attachment: attachedFile(item.mimeType, item.data) }]
    if (item.type === "resource_link") return [{ text: describeLink(item) }]
    // Items of other types, such as audio, are dropped without a note.
    if (item.type !== "resource") return []
    const { resource } = item
    // An embedded resource may carry a text, a blob or both, so each is looked at separately.
    return [
      "text" in resource ? { text: resource.text } : {},
      "blob" in resource ? fromBlob(resource.uri, resource.mimeType ?? unknownMime, resource.blob) : {}
    ]
  })
  const { text, attachments } = joinPieces(pieces)
  return { title: "", metadata, output: text, attachments }
}

export function formatMcpResourceContent(server: string, requested: string, result: { readonly contents: unknown }) {
  // `contents` is unchecked data. Wrapping and flattening it accepts a single object as well as a
  // list, and the filter removes what isn't an object.
  const pieces = [result.contents]
    .flat()
    .filter(isRecord)
    .map((item): Piece => {
      const { text, blob } = item
      const uri = typeof item["uri"] === "string" ? item["uri"] : requested
      const mime = typeof item["mimeType"] === "string" ? item["mimeType"] : unknownMime
      if (typeof text === "string") return { text: `Resource: ${uri}\nMIME: ${mime}\n${text}` }
      if (typeof blob !== "string") return { text: `[MCP resource content without text or blob: ${uri}]` }
      // The spread has to come last. If the blob is omitted, its text replaces the note about an
      // attachment; otherwise only the attachment is added and the note stays.
      return { text: `[Binary MCP resource attached: ${uri} (${mime})]`, ...fromBlob(uri, mime, blob) }
    })
  const { text, attachments } = joinPieces(pieces)
  const emptyNote = `MCP resource ${requested} from ${server} returned no contents.`
  return { contents: pieces.length, attachments, text: text || emptyNote }
}

/** Returns an attachment, or a text that says why it was omitted. */
function fromBlob(uri: string, mime: string, blob: string): Piece {
  // Calculated from the length and padding of the text, so a large blob isn't decoded just to be
  // measured.
  const bytes = Buffer.byteLength(blob, "base64")
  const omitted = (why: string) => ({
    text: `[Binary MCP resource omitted: ${uri} (${mime}, ${formatSize(bytes)}) ${why}]`
  })
  // The type is checked before the size, so a large file of an unsupported type is reported as
  // unsupported.
  if (!ATTACHMENT_MIMES.includes(mime)) return omitted("is not a supported attachment type")
  if (bytes > MAX_MCP_RESOURCE_BLOB_BYTES) return omitted(`exceeds ${formatSize(MAX_MCP_RESOURCE_BLOB_BYTES)}`)
  return { attachment: { ...attachedFile(mime, blob), filename: uri } }
}

export const attachedFile = (mime: string, base64: string): Attachment => ({
  type: "file",
  mime,
  url: `data:${mime};base64,${base64}`
})

/**
 * `flatMap` drops the empty list that stands for an absent field. An empty string is kept and
 * still gets its separator.
 */
const joinPieces = (pieces: readonly Piece[]) => ({
  text: pieces.flatMap(({ text }) => text ?? []).join("\n\n"),
  attachments: pieces.flatMap(({ attachment }) => attachment ?? [])
})

function formatSize(bytes: number) {
  if (bytes < 1024) return `${bytes} B`
  // Rounds up, so that a file one byte over the limit is shown as 10.1 MB and not as the 10 MB
  // that it exceeds.
  return bytes < 1024 ** 2 ? `${Math.ceil(bytes / 1024)} KB` : `${Math.ceil((bytes / 1024 ** 2) * 10) / 10} MB`
}
