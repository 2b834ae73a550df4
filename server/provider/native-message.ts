// A conversation in the toolkit's form, told in that of our own client.

import type { FilePart, ModelMessage, SystemModelMessage, ToolResultPart } from "ai"
import { isRecord } from "#common/json.ts"
import { type Message } from "#server/llm/message.ts"
import { type ProviderMetadata, type ToolContent, type ToolResultValue } from "#server/llm/tool-output.ts"

type Told = Exclude<ModelMessage, SystemModelMessage>
type Part = Exclude<Told["content"], string>[number]

export const nativeMessage = ({ role, content }: Told): Message => {
  const parts = typeof content === "string" ? [{ type: "text" as const, text: content }] : content
  // Each role has the same parts in both forms.
  return { role, content: parts.map(nativePart) } as Message
}

type NativePart = Message["content"][number]

const nativePart = (part: Part): NativePart => {
  switch (part.type) {
    case "text":
    case "reasoning":
      return { type: part.type, text: part.text, ...marksOf(part) }
    case "file":
      return { type: "media", ...mediaOf(part), ...(part.filename !== undefined && { filename: part.filename }) }
    case "tool-call":
      return { type: part.type, id: part.toolCallId, name: part.toolName, input: part.input, ...marksOf(part) }
    case "tool-result":
      return { type: part.type, id: part.toolCallId, name: part.toolName, result: resultOf(part.output) }
    default:
      throw unknown(part.type)
  }
}

const unknown = (type: string) => new Error(`No protocol has words for content of the type "${type}"`)

/** What the provider wants to see again. */
const marksOf = ({ providerOptions }: { readonly providerOptions?: ProviderMetadata | undefined }) =>
  providerOptions !== undefined && { providerMetadata: providerOptions }

const mediaOf = ({ mediaType, data }: Pick<FilePart, "mediaType" | "data">) => {
  const content = isRecord(data) && "data" in data ? data["data"] : data
  if (typeof content !== "string") throw unknown("link")
  return { mediaType, data: content }
}

const resultOf = (output: ToolResultPart["output"]): ToolResultValue => {
  switch (output.type) {
    case "text":
      return { type: "text", value: output.value }
    case "json":
      return { type: "json", value: output.value }
    case "error-text":
    case "error-json":
      return { type: "error", value: output.value }
    case "content":
      return { type: "content", value: output.value.map(shown) }
    default:
      throw unknown(output.type)
  }
}

const shown = (item: Extract<ToolResultPart["output"], { type: "content" }>["value"][number]): ToolContent => {
  if (item.type === "text") return { type: "text", text: item.text }
  if (item.type !== "file") throw unknown(item.type)
  const { mediaType, data } = mediaOf(item)
  return { type: "file", mime: mediaType, uri: `data:${mediaType};base64,${data}` }
}
