// Decides when to give up a turn that makes no progress.

import { type AssistantMessage, ContentFilterError, ContextOverflowError, type StoredError } from "#common/message.ts"
import { NamedError } from "#common/named-error.ts"
import { isFinal } from "#server/session/loop/final-answer.ts"
import type { Outcome, StepProcessor } from "#server/session/processor.ts"

/** Counts what has happened in a row. */
interface Progress {
  readonly summaries: number
  readonly stepsWithoutReason: number
  readonly failedSteps: number
  /** Why the turn must not go on. */
  readonly deadEnd?: StoredError
}

interface StepEnd {
  readonly outcome: Outcome
  readonly message: Pick<AssistantMessage, "finish" | "error">
  readonly calls: ReturnType<StepProcessor["calls"]>
  /** Whether there are messages before the prompt. */
  readonly hasPast: boolean
}

export const mostFailedSteps = 20

export const noProgressYet: Progress = { summaries: 0, stepsWithoutReason: 0, failedSteps: 0 }

export const afterSummary = (progress: Progress): Progress => ({ ...progress, summaries: progress.summaries + 1 })

export function afterStep(progress: Progress, { outcome, message, calls, hasPast }: StepEnd): Progress {
  const { finish, error } = message
  if (finish === "content-filter" && error === undefined) return { ...progress, deadEnd: filtered }
  if (outcome === "stop") return progress
  if (outcome === "compact") {
    // Only the prompt itself could be summarised, and the answer to its summary would be taken for the answer to the
    // prompt.
    if (finish === undefined && !hasPast) return { ...progress, deadEnd: questionTooLong }
    // More summaries would only cost money if the model refuses the conversation even after one, or if each of two in a
    // row has made room for only a single step.
    const worthTrying = finish === undefined ? 1 : 2
    return progress.summaries < worthTrying ? afterSummary(progress) : { ...progress, deadEnd: tooLong }
  }
  const next = {
    summaries: 0,
    // Some servers never report why an answer ended. The loop would never end with them.
    stepsWithoutReason: isFinal(finish) || calls !== "none" ? 0 : progress.stepsWithoutReason + 1,
    // Nor would it end with a model that learns nothing from the errors of its calls.
    failedSteps: calls === "all failed" ? progress.failedSteps + 1 : 0
  }
  if (next.stepsWithoutReason === 3) return { ...next, deadEnd: withoutReason }
  return next.failedSteps === mostFailedSteps ? { ...next, deadEnd: onlyFailures.toObject() } : next
}

export const filtered = new ContentFilterError({
  message: "The response was blocked by the provider's content filter"
}).toObject()
const questionTooLong = new ContextOverflowError({
  message: "The question does not fit the model. Send less at once, or choose a model that can read more."
}).toObject()
const tooLong = new ContextOverflowError({
  message:
    "The conversation does not fit the model, even after it was summarised. Start a new one, or send less at once."
}).toObject()
const withoutReason = new NamedError.Unknown({
  message: "The model ended three answers in a row without saying why."
}).toObject()
export const onlyFailures = new NamedError.Unknown({
  message: "The model's tool calls failed in twenty steps in a row. Tell it how to go on, or choose another model."
})
