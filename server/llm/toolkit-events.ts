// The model toolkit's stream of one answer, told as our own events.

import type { TextStreamPart, ToolSet } from "ai"
import { asCallError, brokenOff, endedInError } from "#server/llm/call-error.ts"
import { type FinishReason, type LLMEvent } from "#server/llm/event.ts"
import { type ProviderMetadata } from "#server/llm/tool-output.ts"
import { readUsage } from "#server/llm/usage.ts"
import { errorMessage } from "#server/runtime/error-text.ts"

type Part = TextStreamPart<ToolSet>

/** Throws what the answer failed with. */
export async function* toEvents(parts: Pick<ReadableStreamDefaultReader<Part>, "read">): AsyncGenerator<LLMEvent> {
  // Later input parts carry only the call's id, so the name is kept from `tool-input-start`. An id
  // that was never started gives an empty name.
  const toolNames = new Map<string, string>()
  // Calls that still await a result, as id to name. A call enters at `tool-call` and leaves at its
  // final result or error; what is left at `finish-step` is reported as not run.
  const unanswered = new Map<string, string>()
  // Only text counts here. An answer of nothing but reasoning leaves this false and so cannot be
  // taken for a normal end below.
  let hasText = false
  // The finish reason carried by a tool choice violation. It is kept until `finish-step`, where it
  // takes precedence over the reason of that part.
  let endOfWords: string | undefined

  while (true) {
    // A failed read is converted in the same way as an `error` part, so the consumer handles one
    // kind of failure.
    const { done, value: part } = await parts.read().catch((error) => {
      throw asCallError(error)
    })
    if (done) return

    switch (part.type) {
      case "text-start":
      case "text-end":
      case "reasoning-start":
      case "reasoning-end":
        yield { type: part.type, id: part.id, ...marksOf(part) }
        break
      case "text-delta":
      case "reasoning-delta":
        hasText ||= part.type === "text-delta"
        yield { type: part.type, id: part.id, text: part.text, ...marksOf(part) }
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
        // A call that the provider runs itself is not awaited, so a missing result for it neither
        // produces a `tool-error` nor spoils the check for a normal end.
        if (part.providerExecuted !== true) unanswered.set(part.toolCallId, part.toolName)
        yield { type: part.type, ...callOf(part), input: part.input }
        break
      case "tool-result": {
        // A preliminary result must leave the call in `unanswered`, as the final one is still to
        // come.
        if (part.preliminary === true) break
        unanswered.delete(part.toolCallId)
        const value: unknown = part.output
        const result = typeof value === "string" ? { type: "text" as const, value } : { type: "json" as const, value }
        yield { type: part.type, ...callOf(part), result }
        break
      }
      case "tool-error":
        unanswered.delete(part.toolCallId)
        yield { type: part.type, ...callOf(part), message: errorMessage(part.error), error: part.error }
        break

      case "error":
        // The model did not call a tool although it had to. What it said instead is still an answer.
        if (!isToolChoiceViolation(part.error)) throw asCallError(part.error)
        endOfWords = part.error.finishReason
        break

      case "finish-step": {
        const end = endOfWords ?? part.finishReason
        // Both checks come before the first yield of this case, so a broken answer throws without
        // any finish event.
        if (end === "interrupted") throw brokenOff()
        if (end === "error") throw endedInError(part.rawFinishReason)
        // The toolkit runs no tools of an answer that was cut short.
        const message = `The call was not run, because the answer ended early: ${end}`
        // The entries stay in the map, because `isAnswer` below relies on its size: an answer with
        // calls that were not run must not count as a normal stop.
        for (const [id, name] of unanswered) yield { type: "tool-error", id, name, message }

        // An end under a name of the provider's own is an end, if anything was said.
        const isAnswer = part.rawFinishReason !== undefined && hasText && unanswered.size === 0
        // For example, an end of "other" is not in the table: with a raw reason, some text and no
        // open calls it becomes "stop", otherwise "unknown". An end of "length" stays "length" in
        // either case.
        const reason = reasons[end] ?? (isAnswer ? "stop" : "unknown")
        const usage = readUsage(part.usage)
        const finished = { reason, ...(usage !== undefined && { usage }), ...marksOf(part) }
        yield { type: "step-finish", index: 0, ...finished }
        yield { type: "finish", ...finished }
        break
      }
    }
  }
}

/**
 * `Partial` makes a lookup possibly undefined, which is what lets the fallback for other names
 * apply.
 */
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

/**
 * Marks that are absent get no key at all, rather than one that holds `undefined`. A
 * `providerExecuted` of false is left out as well.
 */
const marksOf = ({ providerMetadata, providerExecuted }: Marks) => ({
  ...(providerMetadata !== undefined && { providerMetadata }),
  ...(providerExecuted === true && { providerExecuted })
})

const callOf = (part: Marks & { readonly toolCallId: string; readonly toolName: string }) => ({
  id: part.toolCallId,
  name: part.toolName,
  ...marksOf(part)
})

/**
 * Recognizes the error by its name, and as a type guard gives access to `finishReason`.
 */
const isToolChoiceViolation = (error: unknown): error is Error & { readonly finishReason: string } =>
  error instanceof Error && error.name === "AI_ToolChoiceViolationError"
