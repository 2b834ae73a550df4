// Decides when a turn is over.

import {
  type AssistantMessage,
  ContextOverflowError,
  type Part,
  type StoredMessage,
  type UserMessage
} from "#common/records/message.ts"
import { type AnswerPart, isClosingAnswer } from "#common/tool/todo.ts"

/**
 * Returns the answer that completes the turn, or undefined if the newest prompt still needs work. A summary completes
 * the turn only if the user asked for it. After an automatic one, the interrupted turn continues.
 */
export function finalAnswer(
  history: readonly StoredMessage[],
  user: UserMessage,
  assistant: AssistantMessage | undefined
) {
  if (assistant?.parentID !== user.id) return undefined
  const partsOf = (id: string) => history.findLast(({ info }) => info.id === id)?.parts ?? []
  if (assistant.structured !== undefined) return { info: assistant, parts: partsOf(assistant.id) }
  if (!isFinal(assistant.finish)) return undefined
  if (assistant.summary === true && partsOf(user.id).some((part) => part.type === "compaction" && part.auto)) {
    return undefined
  }
  const parts = partsOf(assistant.id)
  if (parts.some(isOpenCall)) return undefined
  const answers = history.flatMap(({ info, parts }) =>
    info.role === "assistant" && info.parentID === user.id ? [{ ...info, parts }] : []
  )
  return shouldAskAgain(answers) ? undefined : { info: assistant, parts }
}

/**
 * Returns the answer to a prompt that newer ones have followed. `later` is the conversation after it. Undefined if it is
 * the newest prompt, or if its turn still runs.
 */
export function earlierAnswer(promptID: string, later: readonly StoredMessage[]) {
  if (!later.some(({ info }) => info.role === "user")) return undefined
  const lastStep = later.findLastIndex(({ info }) => info.role === "assistant" && info.parentID === promptID)
  // Another prompt may have joined the turn, which then ended with the answer to that one.
  return later.slice(Math.max(0, lastStep)).find(({ info }) => info.role === "assistant" && hasEnded(info))
}

/** After a summary, or an error that leads to one, the turn goes on. */
const hasEnded = ({ summary, error, finish }: AssistantMessage) =>
  summary !== true && (error === undefined ? isFinal(finish) : !ContextOverflowError.isInstance(error))

/** An answer of either runtime. */
interface Answer {
  readonly finish?: string
  readonly error?: unknown
  readonly parts: readonly AnswerPart[]
}

/** Some models stop after their reasoning. They are asked once more for each prompt, unless they had said it all. */
export function shouldAskAgain(answers: readonly Answer[]) {
  const silent = answers.filter(isSilent)
  return silent.length === 1 && silent[0] === answers.at(-1) && !isClosingAnswer(answers.at(-2)?.parts ?? [])
}

/** Whether the model has ended its answer without any text. */
const isSilent = ({ finish, error, parts }: Answer) =>
  finish === "stop" &&
  error === undefined &&
  !parts.some(({ type, text = "" }) => type === "tool" || (type === "text" && text.trim() !== ""))

export const isFinal = (finish: string | undefined) =>
  finish !== undefined && finish !== "tool-calls" && finish !== "unknown"

/**
 * Whether the model still has to get the result of this call. The provider's finish reason isn't
 * reliable for this.
 */
const isOpenCall = (part: Part) =>
  part.type === "tool" && part.metadata?.["providerExecuted"] !== true && !isOrphanedInterruptedTool(part)

/** Whether the call was interrupted. It has no result that would be worth another step. */
export const isOrphanedInterruptedTool = (part: Part): part is Extract<Part, { readonly type: "tool" }> =>
  part.type === "tool" && part.state.status === "error" && part.state.metadata?.["interrupted"] === true
