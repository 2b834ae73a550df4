// A conversation in the toolkit's form, told in that of our own client.

import type { FilePart, ModelMessage, ToolResultPart } from "ai"
import { isRecord } from "#common/json.ts"
import { type ContentPart, Message } from "#server/llm/message.ts"
import type { ProviderMetadata, ToolContent, ToolResultValue } from "#server/llm/tool-output.ts"

type Part = Exclude<ModelMessage["content"], string>[number]
type Output = ToolResultPart["output"]

export const nativeMessage = ({ role, content, providerOptions }: ModelMessage): Message =>
  Message.make({
    role,
    content: typeof content === "string" ? content : content.map(nativePart),
    ...(providerOptions !== undefined && { native: { providerOptions } })
  })

function nativePart(part: Part): ContentPart {
  if (typeof part !== "object" || part === null) throw refusal("only supports object content parts")
  switch (part.type) {
    case "text":
    case "reasoning":
      return { type: part.type, text: part.text, ...marksOf(part) }
    case "file":
      return { type: "media", ...mediaOf(part), ...(part.filename !== undefined && { filename: part.filename }) }
    case "tool-call":
      return { type: part.type, id: part.toolCallId, name: part.toolName, input: part.input, ...marksOf(part) }
    case "tool-result":
      return {
        type: part.type,
        id: part.toolCallId,
        name: part.toolName,
        result: resultOf(part.output),
        ...marksOf(part)
      }
    default:
      throw refusal(`does not support ${part.type} content parts`)
  }
}

const refusal = (why: string) => new Error(`Native LLM request adapter ${why}`)

interface Marks {
  /** What the provider wants to see again. */
  readonly providerOptions?: ProviderMetadata | undefined
  readonly providerExecuted?: boolean | undefined
}

const marksOf = ({ providerOptions, providerExecuted }: Marks) => ({
  ...(providerOptions !== undefined && { providerMetadata: providerOptions }),
  ...(providerExecuted !== undefined && { providerExecuted })
})

function mediaOf({ mediaType = "application/octet-stream", data: given }: Pick<FilePart, "mediaType" | "data">) {
  const data = isRecord(given) && given["type"] === "data" ? given["data"] : given
  if (typeof data === "string" || data instanceof Uint8Array) return { mediaType, data }
  throw refusal("only supports file parts with string or Uint8Array data")
}

function resultOf(output: Output): ToolResultValue {
  if (typeof output !== "object" || output === null) return { type: "json", value: output }
  if (output.type === "text") return { type: "text", value: output.value }
  if (output.type === "error-text") return { type: "error", value: output.value }
  // As JSON, a picture would reach the model as a million letters that it cannot look at.
  if (output.type === "content") return { type: "content", value: output.value.map(shown) }
  return { type: "json", value: "value" in output ? output.value : output }
}

function shown(item: Extract<Output, { type: "content" }>["value"][number]): ToolContent {
  if (item.type === "text") return { type: "text", text: item.text }
  if (item.type !== "file") throw refusal(`does not support ${item.type} content parts`)
  const { mediaType, data } = mediaOf(item)
  const base64 = typeof data === "string" ? data : Buffer.from(data).toString("base64")
  const name = item.filename !== undefined && { name: item.filename }
  return { type: "file", mime: mediaType, uri: `data:${mediaType};base64,${base64}`, ...name }
}
