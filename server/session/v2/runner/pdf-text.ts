// Replaces PDF files by their text, for a model that can't be shown them.

import { Effect } from "effect"
import type { MediaPart, Message, TextPart, ToolResultPart } from "#server/llm/message.ts"
import type { ToolContent } from "#server/llm/tool-output.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"
import type { PdfText } from "#server/session/pdf-text.ts"

/** Also replaces those in the results of tools. */
export function withPdfText(messages: readonly Message[], textOf: PdfText) {
  const asText = (base64: string, name: string | undefined): Effect.Effect<TextPart> =>
    Effect.map(textOf(base64, name), (text) => ({ type: "text", text }))
  const replacePDF = (part: MediaPart | TextPart): Effect.Effect<MediaPart | TextPart> =>
    part.type === "media" && part.mediaType === PDF_MIME && typeof part.data === "string"
      ? asText(part.data, part.filename)
      : Effect.succeed(part)
  const replaceInItem = (item: ToolContent): Effect.Effect<ToolContent> =>
    item.type === "file" && item.mime === PDF_MIME && item.uri.startsWith("data:")
      ? asText(item.uri.slice(item.uri.indexOf(",") + 1), item.name)
      : Effect.succeed(item)
  const replaceInResult = Effect.fnUntraced(function* (part: ToolResultPart) {
    if (part.result.type !== "content") return part
    return { ...part, result: { ...part.result, value: yield* Effect.forEach(part.result.value, replaceInItem) } }
  })
  return Effect.forEach(
    messages,
    Effect.fnUntraced(function* (message): Effect.fn.Return<Message> {
      if (message.role === "user") return { ...message, content: yield* Effect.forEach(message.content, replacePDF) }
      if (message.role === "tool")
        return { ...message, content: yield* Effect.forEach(message.content, replaceInResult) }
      return message
    })
  )
}
