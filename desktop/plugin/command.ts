// Shows a slash command in the conversation as the user has typed it. Its full prompt is only sent to the model.

import { COMMENT_OPENING, splitNotes } from "#common/phrases/comment-note.ts"
import type { RequestPart } from "#common/records/message.ts"

export function showTypedCommand(
  sent: { command: string; arguments: string },
  output: { parts: readonly RequestPart[] }
) {
  const { typed, notes } = splitNotes(sent.arguments)
  const text = `/${sent.command} ${typed}`.trim()
  output.parts = [
    { type: "text", text },
    ...output.parts.map((part) => (part.type === "text" ? { ...part, synthetic: true } : linkToMention(part, text))),
    // Comments are already in the prompt, so the model ignores these parts. The window shows each comment as a card,
    // and restores it when the command is undone.
    ...notes
      .filter((note) => note.startsWith(COMMENT_OPENING))
      .map((note) => ({ type: "text", text: note, synthetic: true, ignored: true }) as const)
  ]
}

/**
 * Links a file or an agent to the place where the typed text mentions it. Files without a mention are shown below the
 * text.
 */
function linkToMention(part: RequestPart, text: string): RequestPart {
  if (part.type === "file" && part.source?.type !== "resource") {
    const { source: _, ...file } = part
    const mention = findMention(text, part.filename)
    return mention ? { ...file, source: { type: "file", path: part.url, text: mention } } : file
  }
  if (part.type !== "agent") return part
  const { source: _, ...agent } = part
  const mention = findMention(text, part.name)
  return mention ? { ...agent, source: mention } : agent
}

/** Finds "@" followed by the name. A file may be mentioned with its folders. */
function findMention(text: string, name: string | undefined) {
  const found = name ? text.indexOf(name) : -1
  const start = text.lastIndexOf("@", found)
  if (!name || found < 0 || start < 0 || /\s/.test(text.slice(start, found))) return undefined
  const end = found + name.length
  return { value: text.slice(start, end), start, end }
}
