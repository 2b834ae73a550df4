// The pieces of an answer in Chat Completions. Servers copy the protocol from memory; what they get wrong is put right
// here, since a client that takes it literally would lose the whole answer.

import { isRecord, type JsonRecord } from "#common/json.ts"
import type { FinishReason } from "#server/llm/event.ts"
import { failureIn } from "#server/llm/protocol/told-failure.ts"
import { countIn, countsIn, nameIn, textIn } from "#server/llm/protocol/wire.ts"

/** Reads the events of one answer, in their order. Gives nothing for an event that says nothing. */
export function standardChunks() {
  let isEnded = false
  /** Why an answer like this one ends. Some servers never say it, only that they are done. */
  let reason: string | undefined

  return (event: unknown): JsonRecord | undefined => {
    if (event === "[DONE]") {
      return isEnded || reason === undefined ? undefined : { choices: [standardChoice({ finish_reason: reason })] }
    }
    const chunk = standardChunk(event)
    for (const { delta, finish_reason: told } of chunk.choices ?? []) {
      isEnded ||= told !== null
      if (delta.tool_calls?.length) reason = "tool_calls"
      else if (delta["content"] || delta["refusal"]) reason ??= "stop"
    }
    return chunk
  }
}

/** With all that is not mentioned here as the server sent it. */
function standardChunk(chunk: unknown) {
  if (!isRecord(chunk)) return { choices: [] }
  const error = failureIn(chunk)
  if (error !== undefined) return { error }
  // Some servers send an empty failure with every word.
  const { error: _, choices, id, created, model, usage, ...rest } = chunk
  return {
    ...rest,
    id: nameIn(id),
    created: countIn(created),
    model: nameIn(model),
    usage: countsIn(usage),
    // The last chunk only counts tokens.
    choices: Array.isArray(choices) ? choices.filter(isRecord).map(standardChoice) : []
  }
}

/** Two chunks as one, if both tell nothing but words of the same kind. */
export function joinChunks(earlier: JsonRecord, later: JsonRecord): JsonRecord | undefined {
  const [first, next] = [wordsIn(earlier), wordsIn(later)]
  if (first === undefined || first.kind !== next?.kind) return undefined
  const delta = { ...next.choice.delta, [next.kind]: first.text + next.text }
  return { ...earlier, ...later, choices: [{ ...next.choice, delta }] }
}

const wordKinds = new Set(["content", "reasoning_content", "reasoning"])

function wordsIn({ choices: [choice, another] = [], usage }: Partial<StandardChunk>) {
  if (choice?.finish_reason !== null || another !== undefined || usage !== undefined) return undefined
  const said = Object.entries(choice.delta).filter(([kind, value]) => kind !== "role" && value !== null && value !== "")
  const [[kind = "", text] = [], more] = said
  return more === undefined && wordKinds.has(kind) && typeof text === "string" ? { choice, kind, text } : undefined
}

interface StandardChunk {
  readonly choices: readonly ReturnType<typeof standardChoice>[]
  readonly usage: unknown
}

/** Some servers send a whole message in place of its pieces, and an empty reason until there is one. */
const standardChoice = ({ message, delta = message, finish_reason: reason, index, ...rest }: JsonRecord) => ({
  ...rest,
  index: countIn(index) ?? 0,
  delta: isRecord(delta) ? standardDelta(delta) : {},
  finish_reason: textIn(reason) ?? null
})

interface Delta extends JsonRecord {
  readonly tool_calls?: readonly JsonRecord[]
}

/** iFlytek sends its only call without a list around it. */
const standardDelta = ({ tool_calls: calls, ...said }: JsonRecord): Delta => ({
  ...said,
  role: "assistant",
  ...(calls != null && { tool_calls: [calls].flat().filter(isRecord).map(standardCall) })
})

function standardCall({ function: called, id, index, ...rest }: JsonRecord) {
  const { arguments: input, ...named } = isRecord(called) ? called : {}
  return {
    ...rest,
    id: nameIn(id),
    index: countIn(index),
    function: { ...named, arguments: isRecord(input) ? JSON.stringify(input) : input }
  }
}

/** By the server's own word for it. */
export const finishReasons: Partial<Record<string, FinishReason>> = {
  stop: "stop",
  length: "length",
  model_context_window_exceeded: "length",
  content_filter: "content-filter",
  sensitive: "content-filter",
  tool_calls: "tool-calls",
  function_call: "tool-calls",
  abort: "error",
  error: "error",
  insufficient_system_resource: "error",
  network_error: "error"
}
