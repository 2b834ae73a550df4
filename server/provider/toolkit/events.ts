// Converts a stream of the toolkit to our own events.

import type { LanguageModelV4StreamPart, SharedV4Warning } from "@ai-sdk/provider"
import { isRecord } from "#common/json.ts"
import { asCallError, finishedWithError, fromStreamError, incompleteAnswerError } from "#server/llm/call-error.ts"
import type { FinishReason, LLMEvent } from "#server/llm/event.ts"
import { finishReasons } from "#server/llm/protocol/chat-compatibility.ts"
import { correctFinishReason } from "#server/llm/protocol/stream-lifecycle.ts"
import { argumentsOf } from "#server/llm/protocol/tool-stream.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"
import { usage } from "#server/provider/usage.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

/** Throws the error that ends the answer. Tool results in the stream come from tools that the provider ran itself. */
export async function* toEvents(
  parts: Pick<ReadableStreamDefaultReader<LanguageModelV4StreamPart>, "read">,
  warn: (warnings: readonly SharedV4Warning[]) => void
): AsyncGenerator<LLMEvent> {
  const toolNames = new Map<string, string>()
  /**
   * The latest metadata of each block, which is added to its end event. A signature arrives as a delta without text.
   */
  const metadataByID = new Map<string, ProviderMetadata | undefined>()
  let reasoningID: string | undefined
  let hasText = false
  let hasCalls = false
  let isFinished = false

  while (true) {
    const { done, value: part } = await parts.read().catch((error) => {
      throw asCallError(error)
    })
    // Reads to the end of the stream, so that the connection can be reused for the next step.
    if (done && isFinished) return
    if (done) throw incompleteAnswerError()

    switch (part.type) {
      case "stream-start":
        if (part.warnings.length > 0) warn(part.warnings)
        break

      case "text-start":
      case "reasoning-start":
        metadataByID.set(part.id, part.providerMetadata)
        if (part.type === "reasoning-start") reasoningID = part.id
        yield { type: part.type, id: part.id }
        break
      case "text-delta":
      case "reasoning-delta":
        if (part.providerMetadata !== undefined) metadataByID.set(part.id, part.providerMetadata)
        hasText ||= part.type === "text-delta" && part.delta !== ""
        if (part.delta !== "") yield { type: part.type, id: part.id, text: part.delta }
        break
      case "text-end":
      case "reasoning-end":
        yield {
          type: part.type,
          id: part.id,
          ...marksOf({ providerMetadata: part.providerMetadata ?? metadataByID.get(part.id) })
        }
        break

      case "raw": {
        const { type, delta: text } = isRecord(part.rawValue) ? part.rawValue : noEvent
        if (type === "response.reasoning_text.delta" && reasoningID !== undefined && typeof text === "string") {
          yield { type: "reasoning-delta", id: reasoningID, text }
        }
        break
      }

      case "tool-input-start":
        toolNames.set(part.id, part.toolName)
        yield { type: part.type, id: part.id, name: part.toolName, ...marksOf(part) }
        break
      case "tool-input-delta":
        yield { type: part.type, id: part.id, name: toolNames.get(part.id) ?? "", text: part.delta }
        break
      case "tool-input-end":
        yield { type: part.type, id: part.id, name: toolNames.get(part.id) ?? "", ...marksOf(part) }
        break
      case "tool-call":
        hasCalls ||= part.providerExecuted !== true
        yield { type: part.type, ...callOf(part), input: argumentsOf(part.input) }
        break
      case "tool-result": {
        if (part.preliminary === true) break
        const { result: value, isError } = part
        const call = { ...callOf(part), providerExecuted: true }
        if (isError === true) yield { type: "tool-error", ...call, message: errorMessage(value), error: value }
        else if (typeof value === "string") yield { type: part.type, ...call, result: { type: "text", value } }
        else yield { type: part.type, ...call, result: { type: "json", value } }
        break
      }

      case "error":
        throw fromStreamError(part.error)

      case "finish": {
        const { unified: end, raw } = part.finishReason
        // OpenRouter's package completes the calls of an answer that broke off, and says that it ended with them.
        const hasBrokenOff = raw === undefined && (end === "other" || "openrouter" in (part.providerMetadata ?? {}))
        if (end === "interrupted" || hasBrokenOff) throw incompleteAnswerError()
        // Packages report finish reasons that they don't know as "other", so the original one is looked up as well.
        const finishReason = reasons[end] ?? finishReasons[raw ?? ""] ?? "unknown"
        if (end === "error" || finishReason === "error") throw finishedWithError(raw)
        const reason = correctFinishReason(finishReason, { hasText, hasCalls })
        const counts = usage(part.usage)
        const finishFields = { reason, ...(counts !== undefined && { usage: counts }), ...marksOf(part) }
        yield { type: "step-finish", index: 0, ...finishFields }
        yield { type: "finish", ...finishFields }
        isFinished = true
        break
      }
    }
  }
}

const noEvent: Readonly<Record<string, unknown>> = {}

const reasons: Partial<Record<string, FinishReason>> = {
  stop: "stop",
  length: "length",
  "tool-calls": "tool-calls",
  "content-filter": "content-filter"
}

interface Marks {
  readonly providerMetadata?: ProviderMetadata | undefined
  readonly providerExecuted?: boolean | undefined
}

const marksOf = ({ providerMetadata, providerExecuted }: Marks) => ({
  ...(providerMetadata !== undefined && { providerMetadata }),
  ...(providerExecuted === true && { providerExecuted })
})

const callOf = (part: Marks & { readonly toolCallId: string; readonly toolName: string }) => ({
  id: part.toolCallId,
  name: part.toolName,
  ...marksOf(part)
})
