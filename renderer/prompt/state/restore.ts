// Converts a sent message back to a prompt that can be edited.

import { batch } from "solid-js"
import { typedText } from "#common/phrases/interjection.ts"
import { USER_COMMAND } from "#common/phrases/user-command.ts"
import type { Part } from "#common/records/message.ts"
import { getFilename, relativeTo } from "#renderer/kit/path.ts"
import { isContentUrl } from "#renderer/platform/storage/draft-store.ts"
import {
  type AgentMention,
  arePromptsEqual,
  clonePromptParts,
  type FileMention,
  type ImagePart,
  type InlinePart,
  type PromptPart,
  textPart
} from "#renderer/prompt/state/parts.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"
import type { SessionData } from "#renderer/sync/session/data.ts"

export function extractPromptFromParts(
  parts: readonly Part[],
  { directory, attachmentName = "attachment" }: { directory?: string | undefined; attachmentName?: string } = {}
): PromptPart[] {
  const mentions = parts.flatMap((part) => mentionOf(part, directory) ?? [])
  const images = parts.flatMap((part) => imageOf(part, attachmentName) ?? [])
  return [...placeMentions(typedText(parts) ?? "", mentions), ...images]
}

/** Returns the command line that the user has run with this message, if it has none of the user's text. */
export function commandOfMessage(
  { message, part }: Pick<SessionData, "message" | "part">,
  sessionID: string,
  id: string
) {
  if (!part[id]?.some((each) => each.type === "text" && each.text === USER_COMMAND)) return undefined
  const answer = message[sessionID]?.find((each) => each.role === "assistant" && each.parentID === id)
  const call = part[answer?.id ?? ""]?.find(({ type }) => type === "tool")
  const command = call?.type === "tool" && call.state.input["command"]
  return typeof command === "string" ? command : undefined
}

/** Shows a change of the session and its prompt immediately, and reverts both if the server refuses it. */
export async function runPromptRollbackMutation<Result>(steps: {
  capturePrompt: () => PromptState
  optimistic: (prompt: PromptState) => void
  request: () => Promise<Result>
  complete?: (result: Result) => unknown
  rollback: () => void
  fail: (error: unknown) => void
}) {
  const prompt = steps.capturePrompt()
  const before = clonePromptParts(prompt.current())
  const mode = prompt.mode()
  batch(() => steps.optimistic(prompt))
  const shown = clonePromptParts(prompt.current())
  try {
    const result = await steps.request()
    await steps.complete?.(result)
  } catch (error) {
    batch(() => {
      steps.rollback()
      // Text that the user has typed since is newer than either prompt, so it stays.
      if (!arePromptsEqual(prompt.current(), shown)) return
      prompt.set(before)
      prompt.setMode(mode)
    })
    steps.fail(error)
  }
}

type Mention = FileMention | AgentMention

function mentionOf(part: Part, directory: string | undefined): Mention | undefined {
  if (part.type === "agent" && part.source) {
    const { value: content, start, end } = part.source
    return { type: "agent", name: part.name, content, start, end }
  }
  if (part.type !== "file" || !part.source) return undefined
  const { value: content, start, end } = part.source.text
  const path = content.startsWith("@") ? content.slice(1) : part.source.type === "file" ? part.source.path : content
  const mention: FileMention = { type: "file", path: relativeTo(directory, path), content, start, end }
  // A paper whose content isn't loaded is read from its file again.
  if (part.url === "" || part.url.startsWith("file:")) {
    const selection = selectionFromFileUrl(part.url)
    // The mention of a reference contains its name instead of a path.
    const isReference = part.mime === "application/x-directory" && part.source.type === "file"
    const reference = isReference && { path: part.source.path, mime: part.mime, filename: part.filename }
    return { ...mention, ...(selection && { selection }), ...reference }
  }
  // This is not an existing file, so sending it again without its URL would lose the quoted material.
  const source = part.source.type === "resource" && { source: part.source }
  return { ...mention, url: part.url, mime: part.mime, filename: part.filename, ...source }
}

function selectionFromFileUrl(url: string) {
  const query = new URLSearchParams(/\?([^#]*)/.exec(url)?.[1])
  const startLine = Number(query.get("start") || NaN)
  const endLine = Number(query.get("end") || NaN)
  if (!Number.isFinite(startLine) || !Number.isFinite(endLine)) return undefined
  return { startLine, startChar: 0, endLine, endChar: 0 }
}

/**
 * Attachments from this computer are sent with their path as the file name. Those whose content isn't loaded have an
 * empty URL.
 */
function imageOf(part: Part, attachmentName: string): ImagePart | undefined {
  if (part.type !== "file" || part.source || (part.url !== "" && !isContentUrl(part.url))) return undefined
  const { id, mime, url, filename: path = attachmentName } = part
  const filename = getFilename(path)
  return { type: "image", id, filename, ...(filename !== path && { sourcePath: path }), mime, blob: { id: url, url } }
}

/** A mention whose offsets no longer fit is searched after the previous one. If missing, it stays plain text. */
function placeMentions(text: string, mentions: Mention[]) {
  const placed: InlinePart[] = []
  let position = 0
  for (const mention of mentions.sort((a, b) => a.start - b.start || a.end - b.end)) {
    const { content } = mention
    if (mention.start < 0 || mention.end < mention.start || !content) continue
    const fits = mention.start >= position && text.slice(mention.start, mention.end) === content
    const start = fits ? mention.start : text.indexOf(content, position)
    if (start < 0) continue
    if (start > position) placed.push(textPart(text.slice(position, start), position))
    position = start + content.length
    placed.push({ ...mention, start, end: position })
  }
  if (position < text.length || placed.length === 0) placed.push(textPart(text.slice(position), position))
  return placed
}
