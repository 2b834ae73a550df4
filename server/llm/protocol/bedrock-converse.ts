// The Amazon Bedrock Converse protocol: one request format for the models of several vendors.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { invalidRequest } from "#server/llm/error.ts"
import type { FinishReason } from "#server/llm/event.ts"
import type { CacheHint, ContentPart, MediaPart, Message, ReasoningPart, ToolResultPart } from "#server/llm/message.ts"
import type { Protocol } from "#server/llm/protocol/protocol.ts"
import { contentOf, validateMedia, wrappedSystemUpdate } from "#server/llm/protocol/provider-shared.ts"
import { ToolStream } from "#server/llm/protocol/tool-stream.ts"
import { textIn, usageIn } from "#server/llm/protocol/wire.ts"
import type { ToolChoice, ToolDefinition } from "#server/llm/request.ts"

const protocolName = "Bedrock Converse"
const BEDROCK_BREAKPOINT_CAP = 4

export const bedrockConverse: Protocol = {
  id: protocolName,
  path: (modelID) => `/model/${encodeURIComponent(modelID)}/converse-stream`,
  breakpointCap: BEDROCK_BREAKPOINT_CAP,

  body({ model, system, messages, tools, toolChoice, generation, providerOptions }) {
    const { reasoningConfig, additionalModelRequestFields, ...others }: Options = providerOptions["bedrock"] ?? {}
    // Claude refuses sampling options and forced tool calls while thinking is enabled.
    const isThinkingClaude = model.id.includes("anthropic") && /enabled|adaptive/.test(`${reasoningConfig?.type}`)
    const { maxTokens, stop = [], ...sampling } = generation
    const { temperature, topP, topK } = isThinkingClaude ? {} : sampling
    const declaredTools = tools.length > 0 ? tools : toolsCalledIn(messages)
    return {
      modelId: model.id,
      system: system.length > 0 ? system.flatMap((part) => blocksOf(part, "system")) : undefined,
      messages: toWireMessages(messages),
      inferenceConfig: undefinedIfEmpty({
        maxTokens,
        temperature,
        topP,
        stopSequences: stop.length > 0 ? stop : undefined
      }),
      additionalModelRequestFields: undefinedIfEmpty({
        top_k: topK,
        ...(reasoningConfig && thinkingOf(model.id, reasoningConfig)),
        ...additionalModelRequestFields
      }),
      ...others,
      ...(declaredTools.length > 0 && {
        toolConfig: {
          tools: declaredTools.flatMap(({ name, description, inputSchema, cache }) => [
            // The API refuses an empty description.
            { toolSpec: { name, description: description || undefined, inputSchema: { json: inputSchema } } },
            ...cachePoints(cache)
          ]),
          toolChoice: isThinkingClaude || tools.length === 0 ? undefined : toWireChoice(toolChoice)
        }
      })
    }
  },

  read(answer) {
    const tools = new ToolStream(protocolName, answer)
    const missingCallMessage = `${protocolName} tool delta is missing its tool call`
    let usage: Counts | undefined
    let stopReason: string | undefined

    const appendDelta = (index: number, { text, toolUse, reasoningContent }: Delta) => {
      if (textIn(text) !== undefined) answer.textDelta(`text-${index}`, text as string)
      if (toolUse) tools.appendExisting(index, textIn(toolUse.input) ?? "", missingCallMessage)
      const { text: thinking, signature, redactedContent: redactedData } = reasoningContent ?? {}
      const addMetadata = (bedrock: JsonRecord) => answer.reasoningDelta(`reasoning-${index}`, "", { bedrock })
      if (textIn(thinking) !== undefined) answer.reasoningDelta(`reasoning-${index}`, thinking as string)
      if (textIn(signature) !== undefined) addMetadata({ signature })
      if (textIn(redactedData) !== undefined) addMetadata({ redactedData })
    }
    const finish = () => {
      if (stopReason === undefined) return
      tools.finishAll()
      answer.finish({ reason: finishReasons[stopReason] ?? "unknown", usage: mapUsage(usage) })
    }

    return {
      step(event: Event) {
        const {
          contentBlockStart: blockStart,
          contentBlockDelta: blockDelta,
          contentBlockStop: blockStop,
          messageStop,
          metadata
        } = event
        if (blockDelta) return appendDelta(blockDelta.contentBlockIndex ?? 0, blockDelta.delta ?? {})
        if (blockStart?.start?.toolUse) {
          const { toolUseId, name } = blockStart.start.toolUse
          const call = { id: textIn(toolUseId), name: textIn(name), text: "" }
          tools.appendOrStart(blockStart.contentBlockIndex ?? 0, call, missingCallMessage)
        }
        if (blockStop) {
          const index = blockStop.contentBlockIndex ?? 0
          answer.textEnd(`text-${index}`)
          answer.reasoningEnd(`reasoning-${index}`)
          tools.finish(index)
        }
        stopReason = textIn(messageStop?.stopReason) ?? stopReason
        usage = metadata?.usage ?? usage
        // The event with the token counts is the last one.
        if (metadata) finish()
        const code = Object.keys(event).find((type): type is Exception => type.endsWith("Exception"))
        if (code === undefined) return
        const isRequestError = code === "validationException" || code === "throttlingException"
        const message =
          textIn(event[code]?.message) ?? (isRequestError ? `${protocolName} error` : `${protocolName} stream error`)
        answer.providerError({ message, code, retryable: code !== "validationException" })
      },
      end: finish
    }
  }
}

interface Options {
  readonly reasoningConfig?: Thinking
  /** Fields that only some models support. */
  readonly additionalModelRequestFields?: JsonRecord
}
interface Thinking {
  readonly type?: unknown
  readonly budgetTokens?: unknown
  readonly display?: unknown
  readonly maxReasoningEffort?: unknown
}

/** The fields that are read. Servers may omit them, or send null or another type. */
interface Event {
  readonly contentBlockStart?: BlockPosition & {
    readonly start?: { readonly toolUse?: { readonly toolUseId?: unknown; readonly name?: unknown } }
  }
  readonly contentBlockDelta?: BlockPosition & { readonly delta?: Delta }
  readonly contentBlockStop?: BlockPosition
  readonly messageStop?: { readonly stopReason?: unknown }
  readonly metadata?: { readonly usage?: Counts }
  readonly [exception: Exception]: { readonly message?: unknown } | undefined
}
type Exception = `${string}Exception`
interface BlockPosition {
  readonly contentBlockIndex?: number
}
type Counts = JsonRecord
interface Delta {
  readonly text?: unknown
  readonly toolUse?: { readonly input?: unknown }
  /** Encrypted thinking has no text. */
  readonly reasoningContent?: {
    readonly text?: unknown
    readonly signature?: unknown
    readonly redactedContent?: unknown
  }
}

const finishReasons: Partial<Record<string, FinishReason>> = {
  end_turn: "stop",
  stop_sequence: "stop",
  max_tokens: "length",
  model_context_window_exceeded: "length",
  tool_use: "tool-calls",
  content_filtered: "content-filter",
  guardrail_intervened: "content-filter",
  malformed_model_output: "error",
  malformed_tool_use: "error"
}

/** `inputTokens` may exclude cached tokens; `totalTokens` always includes them. */
function mapUsage(usage: Counts | undefined) {
  if (!usage) return undefined
  const { inputTokens, outputTokens, totalTokens, cacheReadInputTokens, cacheWriteInputTokens } = usage
  const input = Number(totalTokens) - Number(outputTokens)
  return usageIn({
    input: input >= 0 ? input : inputTokens,
    output: outputTokens,
    total: totalTokens,
    cacheRead: cacheReadInputTokens,
    cacheWrite: cacheWriteInputTokens,
    providerMetadata: { bedrock: usage }
  })
}

/** Returns undefined if no member is set, so that the whole object is left out of the request. */
const undefinedIfEmpty = (members: JsonRecord) =>
  Object.values(members).some((member) => member !== undefined) ? members : undefined

/** Each model family has its own option for the amount of thinking. */
function thinkingOf(modelID: string, { type, budgetTokens, display, maxReasoningEffort: effort }: Thinking) {
  if (modelID.includes("openai")) return { reasoning_effort: effort }
  if (!modelID.includes("anthropic")) return { reasoningConfig: { type, maxReasoningEffort: effort } }
  return { thinking: { type, budget_tokens: budgetTokens, display }, output_config: undefinedIfEmpty({ effort }) }
}

function toWireChoice(choice: ToolChoice | undefined) {
  if (choice?.type === "tool") return { tool: { name: choice.name } }
  return choice && (choice.type === "required" ? { any: {} } : { auto: {} })
}

/** Without tools, the API refuses a conversation that contains tool calls. This declares the tools that were called. */
function toolsCalledIn(messages: readonly Message[]): readonly ToolDefinition[] {
  const parts = messages.flatMap(({ content }): readonly ContentPart[] => content)
  const names = new Set(parts.flatMap((part) => (part.type === "tool-call" ? part.name : [])))
  return [...names].map((name) => ({ name, description: "Not available now", inputSchema: { type: "object" } }))
}

/** Roles have to alternate, and there are only two: tool results and system updates are sent as user messages. */
function toWireMessages(messages: readonly Message[]) {
  const converted: { readonly role: "user" | "assistant"; readonly content: object[] }[] = []
  for (const [index, message] of messages.entries()) {
    const role = message.role === "assistant" ? "assistant" : "user"
    const parts = message.role === "system" ? [wrappedSystemUpdate(message)] : message.content
    const blocks = parts.flatMap((part, place) => blocksOf(part, `${index}-${place}`))
    const last = converted.at(-1)
    if (last?.role === role) last.content.push(...blocks)
    else if (blocks.length > 0) converted.push({ role, content: blocks })
  }
  return converted
}

/** `place` identifies the part within the request; documents are named after it. */
function blocksOf(part: ContentPart, place: string): readonly object[] {
  const blocks = contentBlocks(part, place)
  return blocks.length > 0 ? [...blocks, ...cachePoints(part.cache)] : blocks
}

/** The provider's cache lasts five minutes or one hour. */
const cachePoints = (hint: CacheHint | undefined) =>
  hint ? [{ cachePoint: { type: "default", ...((hint.ttlSeconds ?? 0) >= 3600 && { ttl: "1h" }) } }] : []

function contentBlocks(part: ContentPart, place: string): readonly object[] {
  if (part.type === "text") return part.text.trim() === "" ? [] : [{ text: part.text }]
  if (part.type === "media") return mediaBlocks(part, place)
  if (part.type === "reasoning") return reasoningBlocks(part)
  // Tool calls that another provider ran itself are unknown to Bedrock.
  if (part.providerExecuted) return []
  if (part.type === "tool-result") return [toolResultBlock(part, place)]
  const { id: toolUseId, name, input } = part
  return [{ toolUse: { toolUseId, name, input: isRecord(input) ? input : {} } }]
}

/** The API accepts thinking only with its signature, or in encrypted form. */
function reasoningBlocks({ text, encrypted, providerMetadata }: ReasoningPart) {
  const { signature = encrypted, redactedData } = providerMetadata?.["bedrock"] ?? {}
  if (redactedData !== undefined) return [{ reasoningContent: { redactedContent: redactedData } }]
  return signature === undefined ? [] : [{ reasoningContent: { reasoningText: { text, signature } } }]
}

function toolResultBlock({ id: toolUseId, result }: ToolResultPart, place: string) {
  const content = contentOf(result).flatMap((item, index) => {
    if (item.type === "text") return { text: item.text.trim() === "" ? "(no output)" : item.text }
    const { mime: mediaType, uri: data, name: filename } = item
    return mediaBlocks({ mediaType, data, ...(filename !== undefined && { filename }) }, `${place}-${index}`)
  })
  return { toolResult: { toolUseId, content } }
}

const formats: Record<string, string> = {
  "image/png": "png",
  "image/jpeg": "jpeg",
  "image/jpg": "jpeg",
  "image/gif": "gif",
  "image/webp": "webp",
  "application/pdf": "pdf",
  "text/csv": "csv",
  "application/msword": "doc",
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document": "docx",
  "application/vnd.ms-excel": "xls",
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": "xlsx",
  "text/html": "html",
  "text/plain": "txt",
  "text/markdown": "md"
}

function mediaBlocks(part: Pick<MediaPart, "mediaType" | "data" | "filename">, place: string): readonly object[] {
  const type = part.mediaType.toLowerCase()
  if (type.startsWith("image/") && !(type in formats)) {
    throw invalidRequest(`${protocolName} does not support image media type ${part.mediaType}`)
  }
  const { mime, base64: bytes } = validateMedia(protocolName, part, Object.keys(formats))
  const format = formats[mime]
  if (mime.startsWith("image/")) return [{ image: { format, source: { bytes } } }]
  // The API wants a text next to each document, and document names that are unique and without Chinese characters.
  const document = { format, name: `document-${place}`, source: { bytes } }
  return [{ text: part.filename ?? document.name }, { document }]
}
