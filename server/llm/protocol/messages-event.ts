// Normalises the events of an Anthropic Messages stream. Other vendors' servers omit fields that a strict parser
// requires, and it would reject the whole answer.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { countIn, countsIn, failureIn, nameIn } from "#server/llm/protocol/wire.ts"

/** Returns undefined for events without content. */
export function normalizeEvent(event: unknown): JsonRecord | undefined {
  if (!isRecord(event)) return undefined
  const error = failureIn(event)
  if (error !== undefined) return { type: "error", error: { ...error, type: error.type ?? "api_error" } }
  switch (event["type"]) {
    case "message_start": {
      const message = isRecord(event["message"]) ? event["message"] : {}
      const { id, model, usage } = message
      const names = { id: nameIn(id), model: nameIn(model) }
      return { ...event, message: { ...message, ...names, usage: normalizeUsage(usage, "input_tokens") } }
    }
    case "message_delta":
      return { ...event, usage: normalizeUsage(event["usage"], "output_tokens") }
    case "content_block_start": {
      const block = isRecord(event["content_block"]) ? event["content_block"] : {}
      const { type } = block
      return type === "text" || type === "thinking" ? { ...event, content_block: { [type]: "", ...block } } : event
    }
    case "content_block_delta":
    case "content_block_stop":
    case "message_stop":
      return event
    default:
      return undefined
  }
}

/** Joins two deltas if both contain text of the same kind for the same block. Returns undefined otherwise. */
export function joinDeltas(earlier: JsonRecord, later: JsonRecord): JsonRecord | undefined {
  const first = textDeltaIn(earlier)
  const next = textDeltaIn(later)
  if (first === undefined || first.kind !== next?.kind || earlier["index"] !== later["index"]) return undefined
  return { ...later, delta: { type: `${next.kind}_delta`, [next.kind]: first.text + next.text } }
}

function textDeltaIn({ delta }: JsonRecord) {
  const kind = isRecord(delta) && { text_delta: "text", thinking_delta: "thinking" }[String(delta["type"])]
  const text = kind && delta[kind]
  return kind && typeof text === "string" ? { kind, text } : undefined
}

function normalizeUsage(usage: unknown, required: string) {
  const counts = countsIn(usage)
  return { ...counts, [required]: countIn(counts?.[required]) ?? 0 }
}
