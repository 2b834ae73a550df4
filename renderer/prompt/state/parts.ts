// The parts of a prompt. Offsets count the UTF-16 code units of all inline parts joined.

import type { FilePart } from "#common/records/message.ts"

export type PromptPart = InlinePart | ImagePart
export type InlinePart = TextPart | FileMention | AgentMention
export type Prompt = readonly PromptPart[]
export type PromptMode = "normal" | "shell"

interface Inline {
  content: string
  start: number
  end: number
}

interface TextPart extends Inline {
  type: "text"
}

export interface FileMention extends Inline {
  type: "file"
  path: string
  selection?: FileSelection | undefined
  mime?: string | undefined
  filename?: string | undefined
  /** Set for material that is not a file of the project: an MCP resource, or something from a panel. */
  url?: string | undefined
  source?: FilePart["source"] | undefined
}

export interface AgentMention extends Inline {
  type: "agent"
  name: string
}

/** Any attachment, not only images. It has no text, and comes after the inline parts. */
export interface ImagePart {
  type: "image"
  id: string
  filename: string
  sourcePath?: string | undefined
  mime: string
  /** The URL is undefined until the bytes are loaded, and empty if they are no longer stored. */
  blob: { id: string; url?: string | undefined }
}

/** Line numbers start at 1. */
export interface FileSelection {
  startLine: number
  startChar: number
  endLine: number
  endChar: number
}

export const textPart = (content: string, start = 0): TextPart => ({
  type: "text",
  content,
  start,
  end: start + content.length
})

export const DEFAULT_PROMPT: Prompt = [textPart("")]

export const isImage = (part: PromptPart) => part.type === "image"

export const promptText = (prompt: Prompt) => prompt.map((part) => (isImage(part) ? "" : part.content)).join("")

/** Returns a name for the prompt: its text or, if there is none, the name of its first attachment. */
export const promptName = (prompt: Prompt) => promptText(prompt).trim() || (prompt.find(isImage)?.filename ?? "")

export const promptLength = (prompt: Prompt) => promptText(prompt).length

/** Returns the prompt as plain text, including the names of files and attachments. */
export const promptPreview = (prompt: Prompt) => prompt.map(previewOf).join("").trim()

export const selectionFromLines = ({ start, end }: { start: number; end: number }): FileSelection => ({
  startLine: Math.min(start, end),
  startChar: 0,
  endLine: Math.max(start, end),
  endChar: 0
})

/** Returns plain copies, without store proxies. */
export const clonePromptParts = (prompt: Prompt): PromptPart[] => JSON.parse(JSON.stringify(prompt))

export const arePromptsEqual = (a: Prompt, b: Prompt) =>
  a.length === b.length && a.every((part, index) => isPartEqual(part, b[index]))

/** Whether the parts are equal, ignoring their position. */
export function isPartEqual(a: PromptPart, b: PromptPart | undefined) {
  switch (a.type) {
    case "text":
      return b?.type === "text" && a.content === b.content
    case "agent":
      return b?.type === "agent" && a.name === b.name
    case "image":
      return b?.type === "image" && a.id === b.id
    case "file":
      if (b?.type !== "file") return false
      return (
        a.path === b.path &&
        a.mime === b.mime &&
        a.filename === b.filename &&
        isSelectionEqual(a.selection, b.selection)
      )
  }
}

export const isSelectionEqual = (a: FileSelection | undefined, b: FileSelection | undefined) =>
  (["startLine", "startChar", "endLine", "endChar"] as const).every((name) => a?.[name] === b?.[name])

function previewOf(part: PromptPart) {
  if (part.type === "file") return `[file:${part.path}]`
  if (part.type === "image") return `[image:${part.filename}]`
  return part.type === "agent" ? `@${part.name}` : part.content
}
