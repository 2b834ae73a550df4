// The stored conversation as a model is told it. Providers refuse whole requests over details of their shape, and a
// conversation that holds such a detail could never go on.

import type { AssistantContent, ModelMessage, ToolResultPart, UserContent } from "ai"
import { isRecord, type JsonRecord } from "#common/json.ts"
import type { AssistantMessage, Part, StoredMessage, TextPart, ToolState } from "#common/message.ts"
import type { ProviderModel } from "#common/provider.ts"
import { isSummary } from "#server/history/compacted.ts"
import { isNewer } from "#server/history/latest.ts"
import { mediaIn, resultOf } from "#server/history/tool-result.ts"

type Asked = Exclude<UserContent, string>
type Answered = Exclude<AssistantContent, string>

/** Stands before the pictures of a tool that this model takes only from the user. */
export const attachedBy = "Attached by the tool "

const say = (text: string) => ({ type: "text" as const, text })

export function toModelMessages(history: readonly StoredMessage[], model: ProviderModel): ModelMessage[] {
  const told: ModelMessage[] = []
  const knownCalls = new Set<string>()
  const summarised = new Set(history.flatMap(({ info }) => (isSummary(info) ? [info.parentID] : [])))

  /** Two messages of the user in a row are one: many models only know conversations that take turns. */
  const ask = (content: Asked) => {
    const last = told.at(-1)
    if (content.length === 0) return
    if (last?.role === "user" && Array.isArray(last.content)) last.content.push(...content)
    else told.push({ role: "user", content })
  }
  const isModelsTurn = () => told.at(-1)?.role === "user" || told.at(-1)?.role === "tool"

  for (const { info, parts } of answersInPlace(history)) {
    if (info.role === "user") {
      // A request for a summary has no words of its own.
      if (summarised.has(info.id)) ask([say("What did we do so far?")])
      ask(parts.flatMap(askedIn))
      continue
    }
    // A summary that failed, or is being written, is no part of the conversation.
    if (info.summary === true && !isSummary(info)) continue

    const { content, results, media } = answered(info, parts, model, knownCalls)
    if (!content.some(({ type }) => type !== "reasoning")) continue
    if (!isModelsTurn()) ask([say("Continue.")])
    told.push({ role: "assistant", content })
    if (results.length > 0) told.push({ role: "tool", content: results })
    ask(media)
    // Models that sign their thinking refuse to go on straight from a call that they have not made.
    if (parts.some(isSubtaskResult)) ask([say("Tell me what came of that task, and go on from it.")])
  }

  if (told.length > 0 && !isModelsTurn()) ask([say("Continue.")])
  return told
}

/** A question can arrive just before the answer to an earlier one begins. That answer has not seen it, and comes first. */
function answersInPlace(history: readonly StoredMessage[]) {
  const ordered: StoredMessage[] = []
  for (const message of history) {
    const { info } = message
    const question = info.role === "user" ? -1 : ordered.findLastIndex((other) => other.info.id === info.parentID)
    const asked = ordered[question]?.info
    const since = asked === undefined ? [] : ordered.slice(question + 1)
    const unseen = since.findIndex((other) => other.info.role === "user" && isNewer(other.info, asked))
    ordered.splice(unseen < 0 ? ordered.length : question + 1 + unseen, 0, message)
  }
  return ordered
}

function askedIn(part: Part): Asked {
  if (part.type === "text") return isTold(part) ? [say(part.text)] : []
  if (part.type === "subtask") return [say(`I am handing a task to the agent "${part.agent}" myself.`)]
  const media = part.type === "file" ? mediaIn(part) : undefined
  return media === undefined ? [] : [media]
}

const isSubtaskResult = (part: Part) =>
  part.type === "tool" && part.metadata?.["userExecuted"] === true && !isInterrupted(part.state)

const isInterrupted = (state: ToolState) => state.status === "error" && state.metadata?.["interrupted"] === true

function answered(info: AssistantMessage, parts: readonly Part[], model: ProviderModel, knownCalls: Set<string>) {
  const content: Answered = []
  const results: ToolResultPart[] = []
  const media: Asked = []
  const isOwn = info.providerID === model.providerID && info.modelID === model.id
  for (const part of parts) {
    if (part.type === "text" && isTold(part)) content.push({ ...say(part.text), ...(isOwn && marksOf(part)) })
    // Thinking means nothing to another model. Some of it has no text, but has to go back all the same.
    if (part.type === "reasoning" && isOwn && (part.text !== "" || part.metadata !== undefined)) {
      content.push({ type: "reasoning", text: part.text, ...marksOf(part) })
    }
    if (part.type !== "tool") continue
    // Some servers count their calls anew in every answer.
    const toolCallId = knownCalls.has(part.callID) ? part.id : part.callID
    knownCalls.add(toolCallId)
    // After a crash, the name may still be what the model wrote.
    const call = { toolCallId, toolName: part.tool.replace(/[^\w-]/g, "_") || "invalid" }
    const result = resultOf(part, model)
    content.push({ type: "tool-call", ...call, input: part.state.input, ...(isOwn && marksOf(part)) })
    results.push({ type: "tool-result", ...call, output: result.output })
    if (result.media.length > 0) media.push(say(`${attachedBy}${part.tool}:`), ...result.media)
  }
  return { content, results, media }
}

/** Providers refuse texts that say nothing. */
const isTold = (part: TextPart) => part.ignored !== true && part.text.trim() !== ""

/** What the provider wants to see again; it stands under the provider's own name. */
function marksOf({ metadata = {} }: { readonly metadata?: JsonRecord }) {
  const marks = Object.entries(metadata).filter(([, value]) => isRecord(value))
  return marks.length > 0 && { providerOptions: Object.fromEntries(marks) as ToolResultPart["providerOptions"] & {} }
}
