// Gemini's own language. Each chunk of an answer looks like a small answer of its own.

import { isRecord } from "#common/json.ts"
import { type FinishReason } from "#server/llm/event.ts"
import { type MediaPart, type Message, type ToolResultPart } from "#server/llm/message.ts"
import { contentOf, imageTypes, mediaOf } from "#server/llm/protocol/lowering.ts"
import { type Protocol } from "#server/llm/protocol/protocol.ts"
import { sumIn, textIn, usageIn } from "#server/llm/protocol/wire.ts"
import { http } from "#server/llm/transport/http.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

const name = "Google Gemini"

export const googleGemini: Protocol = {
  name,
  path: (modelID) => `/${modelID.includes("/") ? modelID : `models/${modelID}`}:streamGenerateContent?alt=sse`,
  transport: http(serverSentEvents),

  body({ model, system, messages, tools, toolChoice, generation, providerOptions }) {
    const { maxTokens, stop, ...sampling } = generation
    return {
      systemInstruction: system.length > 0 ? { parts: system.map(({ text }) => ({ text })) } : undefined,
      // An answer can be refused before its first word.
      contents: messages.map((message) => toWire(message, model.id)).filter(({ parts }) => parts.length > 0),
      generationConfig: {
        maxOutputTokens: maxTokens,
        stopSequences: stop,
        ...sampling,
        thinkingConfig: providerOptions["google"]?.["thinkingConfig"]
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
            mode: "ANY",
            allowedFunctionNames: typeof toolChoice === "object" ? [toolChoice.name] : undefined
          }
        }
      })
    }
  },

  read(answer) {
    let usage: Chunk["usageMetadata"]
    let finishReason: string | undefined

    const take = ({ text, thought, thoughtSignature, functionCall: call }: Piece) => {
      const marks = textIn(thoughtSignature) === undefined ? undefined : { google: { thoughtSignature } }
      if (call) {
        answer.reasoningEnd("reasoning-0")
        answer.textEnd("text-0")
        const id = textIn(call.id) ?? `call_${crypto.randomUUID()}`
        const called = { id, name: textIn(call.name) ?? "", input: call.args ?? {} }
        return answer.toolCall({ ...called, ...(marks && { providerMetadata: marks }) })
      }
      // A signature can come after the last word.
      const said = textIn(text) ?? ""
      if (said === "" && marks === undefined) return
      if (thought === true) {
        answer.textEnd("text-0")
        answer.reasoningDelta("reasoning-0", said, marks)
      } else {
        answer.reasoningEnd("reasoning-0")
        answer.textDelta("text-0", said, marks)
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
        for (const piece of candidate?.content?.parts ?? []) take(piece)
        // A question that is refused gets no answer, not even one that ends.
        if (textIn(promptFeedback?.blockReason) !== undefined) finishReason = "PROHIBITED_CONTENT"
        finishReason = textIn(candidate?.finishReason) ?? finishReason
      },

      end() {
        if (finishReason === undefined) return
        answer.finish({ reason: finishReasons[finishReason] ?? "unknown", usage: usageOf(usage) })
      }
    }
  }
}

/** What is read of a chunk. Any of it can be missing, null, or something else. */
interface Chunk {
  readonly error?: { readonly message?: unknown; readonly status?: unknown }
  readonly candidates?: ReadonlyArray<{
    readonly content?: { readonly parts?: ReadonlyArray<Piece> }
    readonly finishReason?: unknown
  }>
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

const usageOf = (usage: Chunk["usageMetadata"]) =>
  usage &&
  usageIn({
    input: sumIn(usage.promptTokenCount, usage.toolUsePromptTokenCount),
    output: sumIn(usage.candidatesTokenCount, usage.thoughtsTokenCount),
    total: usage.totalTokenCount,
    cacheRead: usage.cachedContentTokenCount,
    reasoning: usage.thoughtsTokenCount
  })

type Part = Message["content"][number]

/** What tools have given is said by the user. */
const toWire = ({ role, content }: Message, modelID: string) => {
  const parts: ReadonlyArray<Part> = content
  const firstCall = parts.find(({ type }) => type === "tool-call")
  return {
    role: role === "assistant" ? "model" : "user",
    parts: parts.flatMap((part) => {
      const { thoughtSignature = part === firstCall ? missingSignature(modelID) : undefined } =
        part.providerMetadata?.["google"] ?? {}
      return pieces(part, thoughtSignature)
    })
  }
}

/** Newer models refuse a first call without a signature. Another model's calls have none. */
const missingSignature = (modelID: string) =>
  /gemini-(?![12]\b)/.test(modelID) ? "skip_thought_signature_validator" : undefined

const pieces = (part: Part, thoughtSignature: unknown): ReadonlyArray<object> => {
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

const inlineData = (part: Pick<MediaPart, "mediaType" | "data">) => {
  const { mime, base64 } = mediaOf(part, [...imageTypes, "application/pdf"], name)
  return { inlineData: { mimeType: mime, data: base64 } }
}

/** A result is told in words. What the tool has shown stands beside it. */
const toolResult = ({ id, name, result }: ToolResultPart) => {
  const items = contentOf(result)
  const text = items.map((item) => (item.type === "text" ? item.text : `[${item.mime}]`)).join("\n")
  const response = result.type === "error" ? { error: text } : { output: text }
  const files = items.filter((item) => item.type === "file")
  return [
    { functionResponse: { id, name, response } },
    ...files.map(({ uri, mime }) => inlineData({ mediaType: mime, data: uri }))
  ]
}
