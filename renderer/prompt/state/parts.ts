// What a prompt is made of. Offsets count the UTF-16 code units of all inline parts joined.

import type { FilePart } from "#common/message.ts"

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
  /** For what is no file of the project: an MCP resource, or material that a panel has handed over. */
  url?: string | undefined
  source?: FilePart["source"] | undefined
}

export interface AgentMention extends Inline {
  type: "agent"
  name: string
}

/** Any attachment. It has no text and stands after the inline parts. */
export interface ImagePart {
  type: "image"
  id: string
  filename: string
  sourcePath?: string | undefined
  mime: string
  /** Without an address until the bytes have been read; it is empty when they are no longer stored. */
  blob: { id: string; url?: string | undefined }
}

/** Lines count from 1. */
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

/** What a prompt is called: by its text or, without any, by its first attachment. */
export const promptName = (prompt: Prompt) => promptText(prompt).trim() || (prompt.find(isImage)?.filename ?? "")

export const promptLength = (prompt: Prompt) => promptText(prompt).length

/** The prompt as plain text, with its files and images named. */
export const promptPreview = (prompt: Prompt) => prompt.map(previewOf).join("").trim()

export const selectionFromLines = ({ start, end }: { start: number; end: number }): FileSelection => ({
  startLine: Math.min(start, end),
  startChar: 0,
  endLine: Math.max(start, end),
  endChar: 0
})

/** Plain copies, also of parts that were spread from a store's. */
export const clonePromptParts = (prompt: Prompt): PromptPart[] => JSON.parse(JSON.stringify(prompt))

export const arePromptsEqual = (a: Prompt, b: Prompt) =>
  a.length === b.length && a.every((part, index) => isPartEqual(part, b[index]))

/** The same element, wherever it stands. */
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
