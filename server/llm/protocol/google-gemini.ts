// The Gemini protocol. Each chunk of the stream has the shape of a complete response.

import { isRecord } from "#common/json.ts"
import type { FinishReason } from "#server/llm/event.ts"
import type { ContentPart, MediaPart, Message, ToolResultPart } from "#server/llm/message.ts"
import type { Protocol } from "#server/llm/protocol/protocol.ts"
import { contentOf, MEDIA_MIMES, validateMedia, wrappedSystemUpdate } from "#server/llm/protocol/provider-shared.ts"
import { sumIn, textIn, usageIn } from "#server/llm/protocol/wire.ts"

const protocolName = "Google Gemini"

export const googleGemini: Protocol = {
  id: protocolName,
  path: (modelID) => `/${modelID.includes("/") ? modelID : `models/${modelID}`}:streamGenerateContent?alt=sse`,

  body({ model, system, messages, tools, toolChoice, generation, providerOptions }) {
    const { maxTokens, stop, ...sampling } = generation
    return {
      systemInstruction: system.length > 0 ? { parts: system.map(({ text }) => ({ text })) } : undefined,
      // A message can be empty, for example when the provider refused to answer.
      contents: messages.map((message) => toWireMessage(message, model.id)).filter(({ parts }) => parts.length > 0),
      generationConfig: {
        maxOutputTokens: maxTokens,
        stopSequences: stop,
        ...sampling,
        thinkingConfig: thinkingOf(providerOptions["google"]?.["thinkingConfig"])
      },
      ...(tools.length > 0 && {
        tools: [
          {
            functionDeclarations: tools.map(({ name, description, inputSchema }) => ({
              name,
              description,
              parametersJsonSchema: inputSchema
            }))
          }
        ],
        toolConfig: toolChoice && {
          functionCallingConfig: {
            mode: toolChoice.type === "auto" ? "AUTO" : "ANY",
            allowedFunctionNames: toolChoice.type === "tool" ? [toolChoice.name] : undefined
          }
        }
      })
    }
  },

  read(answer, { messages }) {
    // Tool calls without an id are numbered, continuing from the earlier messages so that ids stay unique.
    let nextToolCallId = messages.flatMap((message) => (message.role === "tool" ? message.content : [])).length
    let usage: Chunk["usageMetadata"]
    let finishReason: string | undefined

    const addPiece = ({ text, thought, thoughtSignature, functionCall: call }: Piece) => {
      const metadata = textIn(thoughtSignature) === undefined ? undefined : { google: { thoughtSignature } }
      if (call) {
        answer.reasoningEnd("reasoning-0")
        answer.textEnd("text-0")
        const id = textIn(call.id) ?? `tool_${nextToolCallId++}`
        const toolCall = { id, name: textIn(call.name) ?? "", input: call.args ?? {} }
        return answer.toolCall({ ...toolCall, ...(metadata && { providerMetadata: metadata }) })
      }
      // A signature can arrive after the text, in a part without text.
      const delta = textIn(text) ?? ""
      if (delta === "" && metadata === undefined) return
      if (thought === true) {
        answer.textEnd("text-0")
        answer.reasoningDelta("reasoning-0", delta, metadata)
      } else {
        answer.reasoningEnd("reasoning-0")
        answer.textDelta("text-0", delta, metadata)
      }
    }

    return {
      step({ error, candidates, promptFeedback, usageMetadata }: Chunk) {
        if (error) {
          const { message = error, status } = error
          return answer.providerError({ message, code: `${status}` })
        }
        usage = usageMetadata ?? usage
        const candidate = candidates?.[0]
        for (const piece of candidate?.content?.parts ?? []) addPiece(piece)
        // When the prompt is refused, there are no candidates and no finish reason.
        if (textIn(promptFeedback?.blockReason) !== undefined) finishReason = "PROHIBITED_CONTENT"
        finishReason = textIn(candidate?.finishReason) ?? finishReason
      },

      end() {
        if (finishReason === undefined) return
        answer.finish({ reason: finishReasons[finishReason] ?? "unknown", usage: mapUsage(usage) })
      }
    }
  }
}

/** The fields that are read. Servers may omit them, or send null or another type. */
interface Chunk {
  readonly error?: { readonly message?: unknown; readonly status?: unknown }
  readonly candidates?: readonly {
    readonly content?: { readonly parts?: readonly Piece[] }
    readonly finishReason?: unknown
  }[]
  readonly promptFeedback?: { readonly blockReason?: unknown }
  readonly usageMetadata?: {
    readonly promptTokenCount?: unknown
    readonly toolUsePromptTokenCount?: unknown
    readonly cachedContentTokenCount?: unknown
    readonly candidatesTokenCount?: unknown
    readonly thoughtsTokenCount?: unknown
    readonly totalTokenCount?: unknown
  }
}
interface Piece {
  readonly text?: unknown
  readonly thought?: unknown
  readonly thoughtSignature?: unknown
  readonly functionCall?: { readonly id?: unknown; readonly name?: unknown; readonly args?: unknown }
}

const finishReasons: Partial<Record<string, FinishReason>> = {
  STOP: "stop",
  MAX_TOKENS: "length",
  CONTINUATION: "length",
  SAFETY: "content-filter",
  IMAGE_SAFETY: "content-filter",
  RECITATION: "content-filter",
  BLOCKLIST: "content-filter",
  PROHIBITED_CONTENT: "content-filter",
  SPII: "content-filter",
  MALFORMED_FUNCTION_CALL: "error"
}

const mapUsage = (usage: Chunk["usageMetadata"]) =>
  usage &&
  usageIn({
    input: sumIn(usage.promptTokenCount, usage.toolUsePromptTokenCount),
    output: sumIn(usage.candidatesTokenCount, usage.thoughtsTokenCount),
    total: usage.totalTokenCount,
    cacheRead: usage.cachedContentTokenCount,
    reasoning: usage.thoughtsTokenCount,
    providerMetadata: { google: usage }
  })

/** Drops options of the wrong type, as the API would refuse the request. */
function thinkingOf(config: unknown) {
  const { thinkingBudget, thinkingLevel, includeThoughts } = isRecord(config) ? config : {}
  const validOptions = {
    ...(typeof thinkingBudget === "number" && { thinkingBudget }),
    ...(typeof thinkingLevel === "string" && { thinkingLevel }),
    ...(typeof includeThoughts === "boolean" && { includeThoughts })
  }
  return Object.keys(validOptions).length > 0 ? validOptions : undefined
}

/** The protocol has only two roles: tool results and system updates are sent as user messages. */
function toWireMessage(message: Message, modelID: string) {
  const parts: readonly ContentPart[] = message.role === "system" ? [wrappedSystemUpdate(message)] : message.content
  const firstCall = parts.find(({ type }) => type === "tool-call")
  return {
    role: message.role === "assistant" ? "model" : "user",
    parts: parts.flatMap((part) => {
      const { thoughtSignature = part === firstCall ? missingSignature(modelID) : undefined } =
        part.providerMetadata?.["google"] ?? {}
      return toPieces(part, thoughtSignature)
    })
  }
}

/**
 * Gemini 3 and later refuse a turn whose first call has no signature. Calls from other models have none, and this
 * placeholder skips the check.
 */
const missingSignature = (modelID: string) =>
  /gemini-(?![12]\b)/.test(modelID) ? "skip_thought_signature_validator" : undefined

function toPieces(part: ContentPart, thoughtSignature: unknown): readonly object[] {
  switch (part.type) {
    case "text":
    case "reasoning": {
      const { type, text } = part
      if (text === "" && thoughtSignature === undefined) return []
      return [{ text, thought: type === "reasoning" || undefined, thoughtSignature }]
    }
    case "media":
      return [inlineData(part)]
    case "tool-call": {
      const { id, name, input } = part
      return [{ functionCall: { id, name, args: isRecord(input) ? input : {} }, thoughtSignature }]
    }
    case "tool-result":
      return toolResult(part)
  }
}

function inlineData(part: Pick<MediaPart, "mediaType" | "data">) {
  const { mime, base64 } = validateMedia(protocolName, part, [...MEDIA_MIMES, "application/pdf"])
  return { inlineData: { mimeType: mime, data: base64 } }
}

/** The response of a function is text. Files that the tool returned follow as separate parts. */
function toolResult({ id, name, result }: ToolResultPart) {
  const items = contentOf(result)
  const text = items.map((item) => (item.type === "text" ? item.text : `[${item.mime}]`)).join("\n")
  const response = result.type === "error" ? { error: text } : { output: text }
  const files = items.filter((item) => item.type === "file")
  return [
    { functionResponse: { id, name, response } },
    ...files.map(({ uri, mime }) => inlineData({ mediaType: mime, data: uri }))
  ]
}
