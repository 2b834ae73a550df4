// The model toolkit's stream of one answer, told as our own events.

import type { TextStreamPart, ToolSet } from "ai"
import { asCallError, brokenOff, endedInError } from "#server/llm/call-error.ts"
import { type FinishReason, type LLMEvent } from "#server/llm/event.ts"
import { reasonInSubstance } from "#server/llm/protocol/stream-lifecycle.ts"
import { type ProviderMetadata } from "#server/llm/tool-output.ts"
import { usage } from "#server/provider/usage.ts"
import { errorMessage } from "#server/runtime/error-text.ts"

type Part = TextStreamPart<ToolSet>

/** Throws what the answer failed with. The toolkit runs none of our tools; the results are those of the provider's. */
export async function* toEvents(parts: Pick<ReadableStreamDefaultReader<Part>, "read">): AsyncGenerator<LLMEvent> {
  const toolNames = new Map<string, string>()
  /** The last metadata that was told of a block stands on its end: a signature comes as a piece without words. */
  const marks = new Map<string, ProviderMetadata | undefined>()
  let hasText = false
  let hasCalls = false
  let endOfWords: string | undefined

  while (true) {
    const { done, value: part } = await parts.read().catch((error) => {
      throw asCallError(error)
    })
    if (done) return

    switch (part.type) {
      case "text-start":
      case "reasoning-start":
        marks.set(part.id, part.providerMetadata)
        yield { type: part.type, id: part.id }
        break
      case "text-delta":
      case "reasoning-delta":
        if (part.providerMetadata !== undefined) marks.set(part.id, part.providerMetadata)
        hasText ||= part.type === "text-delta" && part.text !== ""
        if (part.text !== "") yield { type: part.type, id: part.id, text: part.text }
        break
      case "text-end":
      case "reasoning-end":
        yield {
          type: part.type,
          id: part.id,
          ...marksOf({ providerMetadata: part.providerMetadata ?? marks.get(part.id) })
        }
        break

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
        // Of a tool that it doesn't know, the toolkit tells the arguments as they were written.
        yield { type: part.type, ...callOf(part), input: part.input === "" ? {} : part.input }
        break
      case "tool-result": {
        if (part.preliminary === true) break
        const value: unknown = part.output
        const result = typeof value === "string" ? { type: "text" as const, value } : { type: "json" as const, value }
        yield { type: part.type, ...callOf(part), result }
        break
      }
      case "tool-error":
        if (part.providerExecuted !== true) break
        yield { type: part.type, ...callOf(part), message: errorMessage(part.error), error: part.error }
        break

      case "error":
        // The model did not call a tool although it had to. What it said instead is still an answer.
        if (!isToolChoiceViolation(part.error)) throw asCallError(part.error)
        endOfWords = part.error.finishReason
        break

      case "finish-step": {
        const end = endOfWords ?? part.finishReason
        if (end === "interrupted") throw brokenOff()
        if (end === "error") throw endedInError(part.rawFinishReason)
        if (end === "other" && part.rawFinishReason === undefined) throw brokenOff()
        const reason = reasonInSubstance(reasons[end] ?? "unknown", { hasText, hasCalls })
        const counts = usage(part.usage)
        const finished = { reason, ...(counts !== undefined && { usage: counts }), ...marksOf(part) }
        yield { type: "step-finish", index: 0, ...finished }
        yield { type: "finish", ...finished }
        break
      }
    }
  }
}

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

const isToolChoiceViolation = (error: unknown): error is Error & { readonly finishReason: string } =>
  error instanceof Error && error.name === "AI_ToolChoiceViolationError"
