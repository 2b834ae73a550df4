// A turn: from the user's message to the finished answer.

import { Cause, Context, Effect, Layer } from "effect"
import { Event } from "#common/event.ts"
import {
  type AssistantMessage,
  ContentFilterError,
  ContextOverflowError,
  type ModelRef,
  type StoredError,
  type StoredMessage
} from "#common/message.ts"
import { NamedError } from "#common/named-error.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { latest } from "#server/history/latest.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { redact } from "#server/history/redact.ts"
import { Session } from "#server/history/session/session.ts"
import { Image } from "#server/project/image.ts"
import { Provider } from "#server/provider/provider.ts"
import { errorMessage } from "#server/runtime/error-text.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { NotFoundError } from "#server/runtime/not-found-error.ts"
import { finalAnswer, isFinal, isOrphanedInterruptedTool } from "#server/session/answered.ts"
import { SessionCompaction } from "#server/session/compaction/compaction.ts"
import { SessionLLM } from "#server/session/llm.ts"
import { Permission } from "#server/session/permission.ts"
import { SessionProcessor } from "#server/session/processor.ts"
import { SessionReminders } from "#server/session/reminders.ts"
import { type Run, SessionRunState } from "#server/session/run-state.ts"
import { SessionStatus } from "#server/session/status.ts"
import { makeStep } from "#server/session/step.ts"
import { SessionSummary } from "#server/session/summary.ts"
import { SystemPrompt } from "#server/session/system-prompt.ts"
import { makeTitle } from "#server/session/title.ts"
import { makeAgentLookup, makeUserMessage, type PromptInput } from "#server/session/user-message.ts"
import { Instruction } from "#server/tool/instruction.ts"
import { ToolRegistry } from "#server/tool/registry.ts"

export class SessionPrompt extends Context.Service<
  SessionPrompt,
  {
    /** Stores a message of the user and returns the answer to it; with `noReply`, the message itself. */
    readonly prompt: (input: PromptInput) => Effect.Effect<StoredMessage, unknown>
    /** Once this returns, the message can't be lost any more. */
    readonly createUserMessage: (input: PromptInput) => Effect.Effect<StoredMessage, unknown>
    /** Starts the session's run or joins it, and returns the last answer of the run that has read the given message. */
    readonly loop: (sessionID: string, messageID: string) => Effect.Effect<StoredMessage, unknown>
    readonly cancel: (sessionID: string) => Effect.Effect<void>
    /** Replaces the conversation so far by a summary, and returns that. */
    readonly summarize: (input: {
      readonly sessionID: string
      readonly model: ModelRef
    }) => Effect.Effect<StoredMessage, unknown>
  }
>()("@kestrune/SessionPrompt") {
  static readonly layer = Layer.effect(SessionPrompt, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionPrompt,
    layer: SessionPrompt.layer,
    dependencies: [
      Agent.node,
      EventV2Bridge.node,
      Image.node,
      Instruction.node,
      MessageV2.node,
      Permission.node,
      Plugin.node,
      Provider.node,
      Session.node,
      SessionCompaction.node,
      SessionLLM.node,
      SessionProcessor.node,
      SessionReminders.node,
      SessionRunState.node,
      SessionStatus.node,
      SessionSummary.node,
      SystemPrompt.node,
      ToolRegistry.node
    ]
  })
}

function* make() {
  const compaction = yield* SessionCompaction
  const events = yield* EventV2Bridge
  const lookUpAgent = yield* makeAgentLookup
  const messages = yield* MessageV2
  const providers = yield* Provider
  const reminders = yield* SessionReminders
  const runs = yield* SessionRunState
  const sessions = yield* Session
  const status = yield* SessionStatus
  const storeUserMessage = yield* makeUserMessage
  const summary = yield* SessionSummary
  const takeStep = yield* makeStep
  const title = yield* makeTitle

  const prompt = Effect.fn("SessionPrompt.prompt")(function* (input: PromptInput) {
    const message = yield* createUserMessage(input)
    return input.noReply === true ? message : yield* loop(input.sessionID, message.info.id)
  })

  /** A client that is not sure whether its prompt has arrived sends it again. */
  const createUserMessage = Effect.fnUntraced(function* (input: PromptInput) {
    const { sessionID, messageID } = input
    const sent = messageID && (yield* Effect.orElseSucceed(messages.get({ sessionID, messageID }), () => undefined))
    return sent || (yield* telling(sessionID, runs.admit(sessionID, storeUserMessage(input))))
  })

  const loop = (sessionID: string, messageID: string) =>
    runs.ensureRunning(sessionID, lastAssistant(sessionID), {
      messageID,
      work: (run) => telling(sessionID, runLoop(sessionID, run))
    })

  /**
   * Works until the newest message of the user is answered. Every round reads the conversation anew, so that a prompt
   * that came meanwhile is answered too, and does one thing: it writes a summary, or asks the model for one step.
   */
  const runLoop = Effect.fn("SessionPrompt.loop")(function* (sessionID: string, run: Run) {
    const session = yield* Effect.orDie(sessions.get(sessionID))
    let summariesInARow = 0
    let stepsWithoutEnd = 0
    let failedSteps = 0

    for (let step = 1; ; step++) {
      yield* status.set(sessionID, { type: "busy" })
      yield* Effect.logInfo("loop", { "session.id": sessionID, step: step - 1 })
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

      if (step === 1) yield* inBackground("generate title", title(session, user.model, history))
      const model = yield* providers.getModel(user.model.providerID, user.model.modelID)

      const task = tasks.findLast(({ type }) => type === "compaction")
      if (task !== undefined) {
        if ((yield* compaction.process({ messages: history, parentID: task.messageID, sessionID })) === "stop") break
        continue
      }
      if (finished && !finished.summary && (yield* compaction.isOverflow({ tokens: finished.tokens, model }))) {
        summariesInARow++
        yield* compaction.create({ ...user, auto: true })
        continue
      }

      const agent = yield* lookUpAgent(user.agent)
      if (step === 1) yield* inBackground("summarize changes", summary.summarize({ sessionID, messageID: user.id }))
      const { outcome, message, calls } = yield* takeStep({
        session,
        user,
        agent,
        model,
        history: yield* reminders.apply({ messages: history, agent, session }),
        isLast: step >= (agent.steps ?? Infinity)
      })
      if (message.finish === "content-filter" && message.error === undefined) {
        yield* giveUp(message, filtered)
        break
      }
      if (outcome === "stop") break

      if (outcome === "compact") {
        // One summary that did not make the model take the conversation, or two that each made room for a single
        // step, show that more of them would only cost money.
        const overflow = message.finish === undefined
        if (summariesInARow >= (overflow ? 1 : 2)) {
          yield* giveUp(message, tooLong)
          break
        }
        summariesInARow++
        // The turn goes on as the request says, and a prompt may have chosen another agent during the step.
        const newest = latest(yield* messages.filterCompacted(sessionID)).user ?? user
        yield* compaction.create({ ...newest, auto: true, overflow })
        continue
      }
      summariesInARow = 0

      // Some servers never say why an answer ended. Asking on would never end either.
      stepsWithoutEnd = isFinal(message.finish) || calls !== "none" ? 0 : stepsWithoutEnd + 1
      if (stepsWithoutEnd === 3) {
        yield* giveUp(message, withoutReason)
        break
      }
      // Nor would it with a model that learns nothing from the errors of its calls.
      failedSteps = calls === "all failed" ? failedSteps + 1 : 0
      if (failedSteps === 20) {
        yield* giveUp(message, onlyFailures)
        break
      }
    }

    yield* inBackground("prune", compaction.prune({ sessionID }))
    return yield* lastAssistant(sessionID)
  })

  const summarize = Effect.fn("SessionPrompt.summarize")(function* (input: {
    readonly sessionID: string
    readonly model: ModelRef
  }) {
    const { user } = latest(yield* messages.filterCompacted(input.sessionID))
    if (user === undefined) return yield* lastAssistant(input.sessionID)
    const request = yield* compaction.create({ ...user, model: input.model, auto: false })
    return yield* loop(input.sessionID, request.id)
  })

  /** Side work lives as long as the open folder; its failure is no failure of the turn. */
  const inBackground = <A, E>(name: string, work: Effect.Effect<A, E>) =>
    Effect.flatMap(currentInstance, ({ scope }) =>
      Effect.forkIn(
        Effect.catchCause(work, (cause) =>
          Effect.logWarning(`failed to ${name}`, { cause: redact(Cause.pretty(cause)) })
        ),
        scope
      )
    )

  /** Most clients only listen: what keeps a prompt from its answer has to reach them too. */
  const telling = <A, E>(sessionID: string, work: Effect.Effect<A, E>) =>
    Effect.tapCause(work, (cause) => {
      if (Cause.hasInterruptsOnly(cause)) return Effect.void
      const error = new NamedError.Unknown({ message: redact(errorMessage(Cause.squash(cause))) }).toObject()
      return events.publish(Event.SessionError, { sessionID, error })
    })

  /** Ends the turn with an error that stays on its last answer. */
  const giveUp = Effect.fnUntraced(function* (message: AssistantMessage, error: StoredError) {
    yield* sessions.updateMessage({ ...message, error })
    yield* events.publish(Event.SessionError, { sessionID: message.sessionID, error })
  })

  /** The newest answer, which is nearly always the newest message; where there is none yet, the question. */
  const lastAssistant = Effect.fnUntraced(function* (sessionID: string) {
    const [newest] = yield* sessions.messages({ sessionID, limit: 1 })
    if (newest === undefined) return yield* new NotFoundError({ message: `Session has no messages: ${sessionID}` })
    if (newest.info.role === "assistant") return newest
    return (
      (yield* sessions.messages({ sessionID, limit: 50 })).findLast(({ info }) => info.role === "assistant") ?? newest
    )
  })

  return SessionPrompt.of({ prompt, createUserMessage, loop, cancel: runs.cancel, summarize })
}

const logExit = Effect.fnUntraced(function* ({ info, parts }: StoredMessage) {
  const about = { "session.id": info.sessionID, messageID: info.id }
  const orphan = parts.find(isOrphanedInterruptedTool)
  if (orphan !== undefined) {
    const { tool, callID } = orphan
    yield* Effect.logWarning("loop exit with orphaned interrupted tool", { ...about, tool, callID })
  }
  yield* Effect.logInfo("exiting loop", about)
})

const tooLong = new ContextOverflowError({
  message:
    "The conversation does not fit the model, even after it was summarised. Start a new one, or send less at once."
}).toObject()
const filtered = new ContentFilterError({
  message: "The response was blocked by the provider's content filter"
}).toObject()
const withoutReason = new NamedError.Unknown({
  message: "The model ended three answers in a row without saying why."
}).toObject()
const onlyFailures = new NamedError.Unknown({
  message: "The model's tool calls failed in twenty steps in a row. Tell it how to go on, or choose another model."
}).toObject()
