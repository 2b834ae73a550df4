// The conversation of the second runtime, as the writer of its summary reads it.

import type { AssistantItem, SessionMessage, ToolItem } from "#common/v2/message.ts"
import { estimateTokens } from "#server/session/compaction/select.ts"
import { shorten, summaryTemplate } from "#server/session/compaction/text.ts"

/** In characters. */
const resultLength = 4000

/** Nothing for a message that says nothing. */
function serialize(message: SessionMessage): string {
  switch (message.type) {
    case "user": {
      // An attachment appears only as a label, such as `[Attached image/png: plan.png]`. Without a
      // name, its uri takes that place.
      const files = (message.files ?? []).map(({ mime, name, uri }) => `[Attached ${mime}: ${name ?? uri}]`)
      return [`[User]: ${message.text}`, ...files].join("\n")
    }
    case "assistant":
      return message.content.flatMap(answerLines).join("\n")
    case "system":
      return `[System update]: ${message.text}`
    case "synthetic":
      return `[Synthetic context]: ${message.text}`
    case "shell":
      return `[Shell]: ${message.command}\n${shorten(message.output, resultLength)}`
    default:
      return ""
  }
}

function answerLines(item: AssistantItem): readonly string[] {
  if (item.type === "text") return [`[Assistant]: ${item.text}`]
  // Empty reasoning gives no line. If an answer has nothing else, its text is "", and `select`
  // drops the message.
  if (item.type === "reasoning") return item.text === "" ? [] : [`[Assistant reasoning]: ${item.text}`]
  return callLines(item)
}

function callLines({ name, state }: ToolItem): readonly string[] {
  // A string is used as it is, since `JSON.stringify` would put it in quotes and escape it.
  const input = typeof state.input === "string" ? state.input : JSON.stringify(state.input)
  const call = `[Assistant tool call]: ${name}(${input})`
  if (state.status === "error") return [call, `[Tool error]: ${state.error.message}`]
  // A call that has neither failed nor completed has no result yet, so only the call itself is
  // written.
  if (state.status !== "completed") return [call]
  // The structured value stands in when the content is empty. Content items are joined first, so
  // the limit below covers them together, not one by one.
  const output = state.content.length === 0 ? JSON.stringify(state.structured) : state.content.map(shown).join("\n")
  return [call, `[Tool result]: ${shorten(output, resultLength)}`]
}

type Shown = Extract<ToolItem["state"], { readonly status: "completed" }>["content"][number]
const shown = (item: Shown) => (item.type === "text" ? item.text : `[Attached ${item.mime}: ${item.name ?? "file"}]`)

interface Selection {
  /** What becomes a summary, and what stays as it is. */
  readonly head: string
  readonly recent: string
}

/** Keeps the newest messages that fit into the budget; nothing when there is nothing to select from. */
export function select(messages: readonly SessionMessage[], budget: number): Selection | undefined {
  // Empty texts go first, so they neither cost budget nor leave blank gaps between the joined
  // messages.
  const texts = messages.map(serialize).filter((text) => text !== "")
  if (texts.length === 0) return undefined
  let kept = texts.length
  // Walks from the newest text to the oldest. With a budget of 100 and texts of 50, 40 and 30
  // tokens, oldest first, `left` becomes 70, 30 and then -20. The loop stops with `kept` at 1: the
  // first text is the head, the other two are recent.
  for (let left = budget; kept > 0; kept--) {
    left -= estimateTokens(texts[kept - 1]!)
    if (left < 0) break
  }
  // If even the newest text exceeds the budget, `recent` is "" and the head holds everything. If
  // all texts fit, the head is "".
  return { head: texts.slice(0, kept).join("\n\n"), recent: texts.slice(kept).join("\n\n") }
}

export function buildPrompt(context: readonly string[], previous?: string) {
  const conversation = `Here is the conversation so far:\n\n<conversation>\n${context.join("\n\n")}\n</conversation>`
  // Only undefined asks for a new summary. An empty string still counts as a prior one and leads
  // to the update instructions.
  if (previous === undefined) {
    const task =
      "Create a new anchored summary from the conversation history in the <conversation> tags above so another coding agent can continue the work."
    return [conversation, task, summaryTemplate].join("\n\n")
  }
  const prior = `Here is the summary of the conversation before the <conversation> above:\n\n<prior-summary>\n${previous}\n</prior-summary>`
  return [conversation, prior, updateInstructions, summaryTemplate].join("\n\n")
}

const updateInstructions = `Bring the prior summary up to date with the conversation above, so that another agent can continue the work from it alone. Keep all of it that still holds, correct what has changed, and move finished work to what is done. What you leave out is forgotten.`
