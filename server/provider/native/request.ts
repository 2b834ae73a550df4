// Converts a model call to a request of our own client.

import type { FilePart, ModelMessage, ToolResultPart } from "ai"
import { isRecord, withoutAbsent } from "#common/json.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { amazonBedrock } from "#server/llm/facade/amazon-bedrock.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import { azure } from "#server/llm/facade/azure.ts"
import { google } from "#server/llm/facade/google.ts"
import { openAICompatible } from "#server/llm/facade/openai-compatible.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import { openRouter } from "#server/llm/facade/openrouter.ts"
import type { Facade, FacadeSettings } from "#server/llm/facade/settings.ts"
import { LLM, type RequestInput } from "#server/llm/llm.ts"
import { type ContentPart, Message, SystemPart } from "#server/llm/message.ts"
import type { LLMRequest, Model } from "#server/llm/model.ts"
import type { StringRecord } from "#server/llm/request.ts"
import type { ProviderMetadata, ToolContent, ToolResultValue } from "#server/llm/tool-output.ts"
import { addressInEnvironment, isServedBy, Package } from "#server/provider/package.ts"

type Sampling = Partial<Record<"temperature" | "topP" | "topK" | "maxOutputTokens", number | undefined>>

interface NativeRequestInput extends Sampling, Pick<RequestInput, "tools" | "toolChoice" | "providerOptions"> {
  readonly model: ProviderModel
  readonly apiKey?: string
  readonly baseURL?: string
  /** These take precedence over the model's headers. */
  readonly headers?: StringRecord
  /** Sent before the system messages. */
  readonly system?: readonly string[]
  readonly messages: readonly ModelMessage[]
}

/** Throws if our client doesn't support the content or the package. */
export function request(input: NativeRequestInput): LLMRequest {
  const { system = [], messages, tools, toolChoice, providerOptions } = input
  const { temperature, topP, topK, maxOutputTokens: maxTokens } = input
  const instructions = messages.filter((message) => message.role === "system").map(({ content }) => content)
  return LLM.request({
    model: nativeModel(input),
    system: [...system, ...instructions].map(SystemPart.make),
    messages: messages.filter((message) => message.role !== "system").map(nativeMessage),
    tools,
    toolChoice,
    generation: withoutAbsent({ temperature, topP, topK, maxTokens }),
    providerOptions
  })
}

const facades = new Map<string, Facade<FacadeSettings, unknown>>([
  [Package.openai.npm, openAI],
  [Package.azure.npm, azure],
  [Package.anthropic.npm, anthropic],
  [Package.google.npm, google],
  [Package.bedrock.npm, amazonBedrock],
  [Package.compatible.npm, openAICompatible],
  [Package.openrouter.npm, openRouter]
])

function nativeModel({ model, apiKey, ...input }: NativeRequestInput): Model {
  const { providerID, api, limit } = model
  const facade = facades.get(api.npm)
  if (facade === undefined) throw new Error(`Native LLM request adapter does not support provider package ${api.npm}`)
  const baseURL = input.baseURL || api.url || addressInEnvironment(api.npm)
  if (baseURL === undefined && isServedBy(model, "azure", "compatible")) {
    throw new Error(`Native LLM request adapter needs a base URL for provider package ${api.npm}`)
  }
  const settings: FacadeSettings = {
    ...(isServedBy(model, "compatible") && { provider: providerID }),
    apiKey,
    baseURL,
    headers: { ...model.headers, ...input.headers },
    limits: { context: limit.context, ...(limit.output > 0 && { output: limit.output }) }
  }
  if (api.endpoint === "chat" && isServedBy(model, "openai")) return openAI.configure(settings).chat(api.id)
  return facade.configure(settings).model(api.id)
}

type Part = Exclude<ModelMessage["content"], string>[number]
type Output = ToolResultPart["output"]

const nativeMessage = ({ role, content, providerOptions }: ModelMessage): Message =>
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
  /** Metadata that the provider expects back. */
  readonly providerOptions?: ProviderMetadata | undefined
  readonly providerExecuted?: boolean | undefined
}

const marksOf = ({ providerOptions, providerExecuted }: Marks) => ({
  ...(providerOptions !== undefined && { providerMetadata: providerOptions }),
  ...(providerExecuted !== undefined && { providerExecuted })
})

function mediaOf({ mediaType = "application/octet-stream", data: content }: Pick<FilePart, "mediaType" | "data">) {
  const data = isRecord(content) && content["type"] === "data" ? content["data"] : content
  if (typeof data === "string" || data instanceof Uint8Array) return { mediaType, data }
  throw refusal("only supports file parts with string or Uint8Array data")
}

function resultOf(output: Output): ToolResultValue {
  if (typeof output !== "object" || output === null) return { type: "json", value: output }
  if (output.type === "text") return { type: "text", value: output.value }
  if (output.type === "error-text") return { type: "error", value: output.value }
  // As JSON, a picture would reach the model as a million characters of base64.
  if (output.type === "content") return { type: "content", value: output.value.map(toToolContent) }
  return { type: "json", value: "value" in output ? output.value : output }
}

function toToolContent(item: Extract<Output, { type: "content" }>["value"][number]): ToolContent {
  if (item.type === "text") return { type: "text", text: item.text }
  if (item.type !== "file") throw refusal(`does not support ${item.type} content parts`)
  const { mediaType, data } = mediaOf(item)
  const base64 = typeof data === "string" ? data : Buffer.from(data).toString("base64")
  const name = item.filename !== undefined && { name: item.filename }
  return { type: "file", mime: mediaType, uri: `data:${mediaType};base64,${base64}`, ...name }
}
