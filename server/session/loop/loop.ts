// The agent's loop: from the user's message to the finished answer.

import { Cause, Effect } from "effect"
import { Event } from "#common/records/event.ts"
import {
  type AssistantMessage,
  type CompactionPart,
  ContextOverflowError,
  type StoredError,
  type StoredMessage
} from "#common/records/message.ts"
import { latest } from "#server/history/latest.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { redact } from "#server/history/redact.ts"
import { Session } from "#server/history/session/session.ts"
import { Provider } from "#server/provider/provider.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { StepChanges } from "#server/session/changes/step-changes.ts"
import { SessionSummary } from "#server/session/changes/summary.ts"
import { SessionCompaction } from "#server/session/compaction/compaction.ts"
import { finalAnswer, isOrphanedInterruptedTool } from "#server/session/loop/final-answer.ts"
import { afterOverflow, afterStep, noProgressYet } from "#server/session/loop/progress.ts"
import { makeStep } from "#server/session/loop/step.ts"
import { makeSubtask, pendingSubtask } from "#server/session/loop/subtask.ts"
import { SessionReminders } from "#server/session/reminders.ts"
import { makeChoices } from "#server/session/request/choice.ts"
import { makeTextRenewal } from "#server/session/request/renew-texts.ts"
import type { Run } from "#server/session/run-state.ts"
import { SessionStatus } from "#server/session/status.ts"
import { makeTitle } from "#server/session/title.ts"
import type { PromptOps } from "#server/tool/task/prompt-ops.ts"

export const makeLoop = Effect.gen(function* () {
  const changes = yield* StepChanges
  const compaction = yield* SessionCompaction
  const events = yield* EventV2Bridge
  const handleSubtask = yield* makeSubtask
  const { lookUpAgent } = yield* makeChoices
  const messages = yield* MessageV2
  const providers = yield* Provider
  const reminders = yield* SessionReminders
  const renewTexts = yield* makeTextRenewal
  const sessions = yield* Session
  const status = yield* SessionStatus
  const summary = yield* SessionSummary
  const takeStep = yield* makeStep
  const generateTitle = yield* makeTitle

  /**
   * Runs until the user's newest prompt is answered. Every iteration reads the conversation again, so that prompts
   * which arrived meanwhile are answered too. It then does one thing: it runs a subtask, writes a summary, or asks the
   * model for one step.
   */
  const runLoop = Effect.fn("SessionPrompt.loop")(function* (sessionID: string, run: Run, ops: PromptOps) {
    // However the run ends, the changes of its last steps have to be summarised.
    yield* Effect.addFinalizer(() => changes.endTurns(sessionID))
    const session = yield* sessions.get(sessionID)
    let progress = noProgressYet
    /** The model's context window in tokens, once it has named it in a refusal. */
    let refusedWindow: number | undefined

    for (let step = 1; ; step++) {
      yield* status.set(sessionID, { type: "busy" })
      yield* Effect.logInfo("loop", { "session.id": sessionID, step: step - 1 })
      if (step === 1) yield* renewTexts(sessionID)
      const history = yield* messages.filterCompacted(sessionID)
      for (const { info } of history) if (info.role === "user") run.sawMessage(info.id)
      const { user, assistant, finished, tasks } = latest(history)
      if (user === undefined) {
        return yield* Effect.die(new Error("No user message found in stream. This should never happen."))
      }
      const answer = finalAnswer(history, user, assistant)
      if (answer !== undefined) {
        yield* logExit(answer)
        break
      }

      if (step === 1) yield* inBackground("generate title", generateTitle(session, user.model, history))
      const model = yield* providers.getModel(user.model.providerID, user.model.modelID)

      // Subtasks come before summaries, because a summary would remove the request from the conversation.
      const subtask = pendingSubtask(history)
      if (subtask !== undefined) {
        const agent = yield* lookUpAgent(user.agent, user.agentLimit)
        const { outcome } = yield* handleSubtask(subtask, { session, agent, model, history, ops })
        if (outcome === "stop") break
        continue
      }
      const request = tasks.findLast((task) => task.type === "compaction")
      const failedSummary = request && findSummary(request, history)
      if (request !== undefined && failedSummary === undefined) {
        const summary = { messages: history, parentID: request.messageID, sessionID, refusedWindow }
        if ((yield* compaction.process(summary)) === "stop") break
        continue
      }
      // A failed summary is retried with a new request. Another failure of the old one would appear above the newest
      // prompt, which would seem to get no answer at all.
      const isTooLong =
        finished && !finished.summary && (yield* compaction.isOverflow({ tokens: finished.tokens, model }))
      if (isTooLong || ContextOverflowError.isInstance(failedSummary?.error)) {
        progress = afterOverflow(progress, history)
        yield* compaction.create({ ...user, auto: true })
        continue
      }

      const agent = yield* lookUpAgent(user.agent, user.agentLimit)
      if (step === 1) yield* inBackground("summarize changes", summary.summarize({ sessionID, messageID: user.id }))
      const end = yield* takeStep({
        session,
        user,
        agent,
        model,
        history: yield* reminders.apply({ messages: history, agent, session }),
        isLast: step >= (agent.steps ?? Infinity),
        ops
      })
      // The turn continues only if the model has got something done, which can include changes of the last step.
      if (end.outcome === "compact") yield* changes.waitUntilStored(sessionID)
      const newestHistory = end.outcome === "compact" ? yield* messages.filterCompacted(sessionID) : history
      progress = afterStep(progress, { ...end, history: newestHistory })
      refusedWindow = end.refusedWindow ?? refusedWindow
      const isRefused = end.outcome === "compact" && end.message.finish === undefined
      const isWithheld =
        isRefused && (yield* compaction.withholdResults(newestHistory, end.refusedWindow ?? model.limit.context))
      if (progress.stopError !== undefined) {
        yield* endWithError(end.message, progress.stopError)
        break
      }
      if (end.outcome === "stop") break
      if (isWithheld) continue
      if (end.outcome === "compact") {
        // The turn continues with the settings of this request. A prompt may have changed them during the step.
        yield* compaction.create({ ...(latest(newestHistory).user ?? user), auto: true, overflow: isRefused })
      }
    }

    yield* inBackground("prune", compaction.prune({ sessionID }))
  }, Effect.scoped)

  /** Ends the turn with an error that stays on its last answer. */
  const endWithError = Effect.fnUntraced(function* (message: AssistantMessage, error: StoredError) {
    yield* sessions.updateMessage({ ...message, error })
    yield* events.publish(Event.SessionError, { sessionID: message.sessionID, error })
  })

  return runLoop
})

/** Returns the answer to a request for a summary, or undefined if there is none yet. */
const findSummary = ({ messageID }: CompactionPart, history: readonly StoredMessage[]) =>
  history
    .map(({ info }) => info)
    .find((info): info is AssistantMessage => info.role === "assistant" && info.parentID === messageID)

/** Runs side work until the folder is closed. Failures are only logged, and don't affect the turn. */
const inBackground = <A, E>(name: string, work: Effect.Effect<A, E>) =>
  Effect.flatMap(currentInstance, ({ scope }) =>
    Effect.forkIn(
      Effect.catchCause(work, (cause) =>
        Effect.logWarning(`failed to ${name}`, { cause: redact(Cause.pretty(cause)) })
      ),
      scope
    )
  )

const logExit = Effect.fnUntraced(function* ({ info, parts }: StoredMessage) {
  const logFields = { "session.id": info.sessionID, messageID: info.id }
  const orphan = parts.find(isOrphanedInterruptedTool)
  if (orphan !== undefined) {
    const { tool, callID } = orphan
    yield* Effect.logWarning("loop exit with orphaned interrupted tool", { ...logFields, tool, callID })
  }
  yield* Effect.logInfo("exiting loop", logFields)
})
