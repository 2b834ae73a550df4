// Changes a prompt without going through the editable element.

import {
  type InlinePart,
  isImage,
  type Prompt,
  promptLength,
  type PromptPart,
  textPart
} from "#renderer/prompt/state/parts.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"

export function createPromptEditorStore(prompt: PromptState) {
  const cursor = () => Math.min(prompt.cursor() ?? Infinity, promptLength(prompt.current()))
  const attachments = () => prompt.current().filter(isImage)
  const setInline = (parts: Prompt, cursor: number) => prompt.set(withOffsets([...parts, ...attachments()]), cursor)

  return {
    cursor,
    attachments,
    /** Replaces everything except the attachments. */
    setInline,
    setCursor: (cursor: number) => prompt.update((draft) => (draft.cursor = cursor)),
    /** Replaces the text. Mentions stay, behind the new text. */
    setText(content: string) {
      const mentions = prompt.current().filter((part) => part.type === "file" || part.type === "agent")
      setInline([textPart(content), ...mentions], content.length)
    },
    addText: (content: string) =>
      prompt.set(insertText(prompt.current(), cursor(), content), cursor() + content.length),
    /** Replaces the text from `start` to the caret. */
    addMention(mention: InlinePart, start = cursor()) {
      const parts = insertMention(insertText(prompt.current(), cursor(), ""), start, cursor(), mention)
      prompt.set(parts, start + mention.content.length + 1)
    },
    removeAttachment: (id: string) => prompt.set(prompt.current().filter((part) => !isImage(part) || part.id !== id))
  }
}

/** If the caret is inside a mention, inserts behind the mention. */
function insertText(prompt: Prompt, cursor: number, content: string) {
  const parts = withOffsets(prompt)
  const found = parts.findIndex((part) => isImage(part) || (part.type === "text" ? part.end : part.start) >= cursor)
  const index = found < 0 ? parts.length : found
  const part = parts[index]
  if (part?.type !== "text") return withOffsets(parts.toSpliced(index, 0, textPart(content)))
  const at = Math.max(0, cursor - part.start)
  return withOffsets(parts.with(index, textPart(part.content.slice(0, at) + content + part.content.slice(at))))
}

/** Replaces a range, which must lie within one text part, by the mention and a space. */
function insertMention(prompt: Prompt, start: number, end: number, mention: InlinePart) {
  const parts = withOffsets(prompt)
  const index = parts.findIndex((part) => part.type === "text" && part.start <= start && end <= part.end)
  const part = parts[index]
  if (part?.type !== "text") return parts
  const before = part.content.slice(0, start - part.start)
  const after = part.content.slice(end - part.start)
  return withOffsets(parts.toSpliced(index, 1, ...(before ? [textPart(before)] : []), mention, textPart(` ${after}`)))
}

export function withOffsets<Part extends PromptPart>(parts: readonly Part[]) {
  let position = 0
  return parts.map((part): Part => {
    if (part.type === "image") return part
    const start = position
    position += part.content.length
    return { ...part, start, end: position }
  })
}
