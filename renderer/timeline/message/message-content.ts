// What the parts of a user's message show.

import type { FilePart, Part, TextPart } from "#common/message.ts"
import { parseCommentNote, readCommentMetadata } from "#renderer/prompt/send/comment-note.ts"
import { decodeFilePath } from "#renderer/state/file/path.ts"

interface Segment {
  text: string
  highlight?: "file" | "agent"
}

/** Synthetic texts are notes for the model. */
export const messageText = (parts: readonly Part[]) =>
  parts.find((part): part is TextPart => part.type === "text" && !part.synthetic && !part.ignored)

export const messageComments = (parts: readonly Part[]) =>
  parts.flatMap((part) =>
    part.type === "text" && part.synthetic
      ? (readCommentMetadata(part.metadata) ?? parseCommentNote(part.text) ?? [])
      : []
  )

/** The files that neither a mention in the text nor a comment stands for. */
export function messageAttachments(parts: readonly Part[]) {
  const commented = messageComments(parts).map(({ path }) => path.replaceAll("\\", "/").replace(/^\/?/, "/"))
  const isCommented = ({ url }: FilePart) =>
    url.startsWith("file:") && commented.some((path) => decodeFilePath(url.replace(/\?.*/, "")).endsWith(path))
  return parts.filter((part): part is FilePart => part.type === "file" && !part.source && !isCommented(part))
}

/** The page can't load a picture from the disk, and must not load one from the network. */
export const isPicture = (file: FilePart) => file.mime.startsWith("image/") && /^(data|blob):/.test(file.url)

/** Of two mentions that overlap the earlier counts, and a file before an agent. */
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
