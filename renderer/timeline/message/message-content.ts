// Extracts the text, comments, attachments and mentions from the parts of a user message.

import type { FilePart, Part, TextPart } from "#common/records/message.ts"
import { parseCommentNote, readCommentMetadata } from "#renderer/prompt/send/comment-note.ts"
import { decodeFilePath } from "#renderer/state/file/path.ts"

interface Segment {
  text: string
  highlight?: "file" | "agent"
}

/** Skips synthetic texts, which are notes for the model. */
export const messageText = (parts: readonly Part[]) =>
  parts.find((part): part is TextPart => part.type === "text" && !part.synthetic)

export const messageComments = (parts: readonly Part[]) =>
  parts.flatMap((part) =>
    part.type === "text" && part.synthetic
      ? (readCommentMetadata(part.metadata) ?? parseCommentNote(part.text) ?? [])
      : []
  )

/** The files that are neither mentioned in the text nor commented on. */
export function messageAttachments(parts: readonly Part[]) {
  const commented = messageComments(parts).map(({ path }) => path.replaceAll("\\", "/").replace(/^\/?/, "/"))
  const isCommented = ({ url }: FilePart) =>
    url.startsWith("file:") && commented.some((path) => decodeFilePath(url.replace(/\?.*/, "")).endsWith(path))
  return parts.filter((part): part is FilePart => part.type === "file" && !part.source && !isCommented(part))
}

/** The pictures, and other files that a model's service has refused. Includes those that are mentioned in the text. */
export const picturesAndRefusedFiles = (parts: readonly Part[]) =>
  parts.filter(
    (part): part is FilePart => part.type === "file" && (part.mime.startsWith("image/") || part.refused !== undefined)
  )

/** The page can't load pictures from the disk, and for privacy must not load them from the network. */
export const isPicture = (file: FilePart) => file.mime.startsWith("image/") && /^(data|blob):/.test(file.url)

/**
 * Of two overlapping mentions the earlier one is highlighted. If both start at the same place, a file comes before an
 * agent.
 */
export function highlightMentions(text: string, parts: readonly Part[]) {
  const spans = [
    ...parts.flatMap((part) => (part.type === "file" && part.source ? { ...part.source.text, type: part.type } : [])),
    ...parts.flatMap((part) => (part.type === "agent" && part.source ? { ...part.source, type: part.type } : []))
  ]
  const segments: Segment[] = []
  let cursor = 0
  for (const { start, end, type } of spans.sort((a, b) => a.start - b.start)) {
    if (start < cursor || end <= start) continue
    segments.push({ text: text.slice(cursor, start) }, { text: text.slice(start, end), highlight: type })
    cursor = end
  }
  return [...segments, { text: text.slice(cursor) }].filter((segment) => segment.text)
}
