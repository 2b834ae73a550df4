// Converts a prompt to the parts of a user message.

import { generateID } from "#common/identifier.ts"
import { MAX_REQUEST_MIB } from "#common/limits.ts"
import type { FileRequest, Part, RequestPart } from "#common/records/message.ts"
import { mentionedPaths } from "#renderer/content/comment/mention.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { formatCommentNote, formatFormerText } from "#renderer/prompt/send/comment-note.ts"
import type { FoundItem } from "#renderer/prompt/send/lines.ts"
import {
  type FileMention,
  type FileSelection,
  type ImagePart,
  type InlinePart,
  isImage,
  type Prompt,
  promptText
} from "#renderer/prompt/state/parts.ts"
import { encodeFilePath } from "#renderer/state/file/path.ts"

export type BuiltPart = Exclude<RequestPart, { type: "subtask" }> & { id: string }

interface RequestInput {
  prompt: Prompt
  context: readonly FoundItem[]
  images: readonly (Pick<ImagePart, "mime" | "filename" | "sourcePath"> & { url: string })[]
  sessionDirectory: string
}

/** Ids are created in the order in which the parts are shown and stored, which is not that of the list. */
export function buildRequestParts({ prompt, context, images, sessionDirectory }: RequestInput): BuiltPart[] {
  const text = promptText(prompt)
  const words = text.trim() ? [withID({ type: "text", text })] : []
  const files = prompt.filter((part) => part.type === "file").map((mention) => mentionPart(mention, sessionDirectory))
  const agents = prompt
    .filter((part) => part.type === "agent")
    .map((agent) => withID({ type: "agent", name: agent.name, source: spanOf(agent) }))
  const usedURLs = new Set(files.map((file) => file.url))
  const items = context.flatMap((item) => contextParts(item, sessionDirectory, usedURLs))
  const attachments = images.map(({ mime, url, sourcePath, filename }) =>
    withID({ type: "file", mime, url, filename: sourcePath ?? filename })
  )
  return [...words, ...files, ...items, ...agents, ...attachments]
}

export const toOptimisticPart = (part: BuiltPart, sessionID: string, messageID: string): Part => ({
  ...part,
  sessionID,
  messageID
})

export class MissingAttachmentError extends Error {
  readonly filename: string

  constructor(filename: string, cause?: unknown) {
    super(`The attachment ${filename} can't be read`, { cause })
    this.filename = filename
  }
}

/** A separate object URL, because the prompt's may be revoked. Stored bytes have no type, so this sets it. */
export async function attachmentUrl({ blob: { url }, mime, filename }: ImagePart) {
  if (!url) throw new MissingAttachmentError(filename)
  if (url.includes(";base64,")) return `data:${mime};base64,${url.slice(url.indexOf(",") + 1)}`
  try {
    return URL.createObjectURL(new Blob([await (await fetch(url)).blob()], { type: mime }))
  } catch (error) {
    throw new MissingAttachmentError(filename, error)
  }
}

/** Base64 makes the bytes a third longer. */
const MAX_ATTACHED_BYTES = (MAX_REQUEST_MIB * 1024 * 1024 * 3) / 4

/** Whether the server accepts the prompt with its attachments and `moreBytes`. */
export async function fitsIntoPrompt(prompt: Prompt, moreBytes = 0) {
  const sizes = await Promise.all(prompt.filter(isImage).map(({ blob }) => (blob.url ? sizeAt(blob.url) : 0)))
  return sizes.reduce((sum, size) => sum + size, moreBytes) <= MAX_ATTACHED_BYTES
}

/** Returns the size without reading the content. */
async function sizeAt(url: string) {
  if (!url.startsWith("blob:")) return (url.length * 3) / 4
  const { headers, body } = await fetch(url)
  await body?.cancel()
  return Number(headers.get("content-length"))
}

export class PromptTooLargeError extends Error {
  override message = "The attachments are too large for one request"
}

/** A multiple of 3, so that the base64 texts of the pieces can be joined. */
const PIECE_BYTES = 600_000

/** Replaces the attachments' object URLs by their content, in pieces to avoid blocking the page. */
export async function withAttachments(request: Request, parts: readonly BuiltPart[]) {
  const attachments = parts.filter((part) => part.type === "file").filter(({ url }) => url.startsWith("blob:"))
  if (attachments.length === 0) return request
  const body: BlobPart[] = []
  let rest = await request.text()
  for (const part of attachments) {
    const [before = "", after = ""] = rest.split(part.url)
    body.push(`${before}data:${part.mime};base64,`)
    const bytes = await (await fetch(part.url)).blob()
    for (let start = 0; start < bytes.size; start += PIECE_BYTES) {
      const piece = await bytes.slice(start, start + PIECE_BYTES).arrayBuffer()
      body.push(new Blob([new Uint8Array(piece).toBase64()]))
    }
    rest = after
  }
  return new Request(request, { method: "POST", body: new Blob([...body, rest]) })
}

const withID = <const Given extends RequestPart>(part: Given) => ({ id: generateID("part"), ...part })

const spanOf = ({ content, start, end }: InlinePart) => ({ value: content, start, end })

function mentionPart(mention: FileMention, directory: string) {
  const path = absolutePath(directory, mention.path)
  const text = spanOf(mention)
  return withID<FileRequest>({
    type: "file",
    mime: mention.mime ?? "text/plain",
    url: mention.url ?? fileUrl(path, mention.selection),
    filename: mention.filename ?? getFilename(mention.path),
    source: mention.source ? { ...mention.source, text } : { type: "file", text, path }
  })
}

function contextParts(item: FoundItem, directory: string, usedURLs: Set<string>): BuiltPart[] {
  function attach(path: string, selection?: FileSelection, evenIfUsed = false) {
    const url = fileUrl(absolutePath(directory, path), selection)
    if (usedURLs.has(url) && !evenIfUsed) return []
    usedURLs.add(url)
    return [withID({ type: "file", mime: "text/plain", url, filename: getFilename(path) })]
  }

  const { path, selection, anchor, formerText, preview, commentOrigin: origin } = item
  const note = (text: string, metadata?: object) => withID({ type: "text", text, synthetic: true, ...metadata })
  const formerTextNotes = () => (formerText ? [note(formatFormerText(path, formerText))] : [])
  const comment = item.comment?.trim()
  if (!comment) return [...formerTextNotes(), ...attach(path, selection)]
  const files = [...attach(path, selection, true), ...mentionedPaths(comment).flatMap((path) => attach(path))]
  const kestruneComment = { path, selection, anchor, comment, preview, origin }
  return [note(formatCommentNote(kestruneComment), { metadata: { kestruneComment } }), ...formerTextNotes(), ...files]
}

const absolutePath = (directory: string, path: string) =>
  /^(?:\/|\\\\|[a-z]:[/\\])/i.test(path) ? path : `${directory.replace(/[/\\]$/, "")}/${path}`

const fileUrl = (path: string, selection: FileSelection | undefined) =>
  `file://${encodeFilePath(path)}${selection ? `?start=${selection.startLine}&end=${selection.endLine}` : ""}`
