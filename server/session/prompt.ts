// A turn: from the user's message to the finished answer.

import { Cause, Clock, Context, Effect, Layer } from "effect"
import { Event } from "#common/event.ts"
import { generateID } from "#common/identifier.ts"
import {
  type AssistantMessage,
  type CompactionPart,
  ContentFilterError,
  ContextOverflowError,
  type ModelRef,
  type StoredError,
  type StoredMessage,
  type UserMessage
} from "#common/message.ts"
import { NamedError } from "#common/named-error.ts"
import { type ProviderModel } from "#common/provider.ts"
import { EmptyTokens, type Session as SessionRecord } from "#common/session.ts"
import { Agent } from "#server/config/agent.ts"
import { Plugin } from "#server/config/plugin.ts"
import { latest } from "#server/history/latest.ts"
import { MessageV2 } from "#server/history/message.ts"
import { toModelMessages } from "#server/history/model-messages.ts"
import { redact } from "#server/history/redact.ts"
import { Session } from "#server/history/session.ts"
import { MCP } from "#server/mcp/mcp.ts"
import { Image } from "#server/project/image.ts"
import { Provider } from "#server/provider/provider.ts"
import { errorMessage } from "#server/runtime/error-text.ts"
import { EventV2Bridge } from "#server/runtime/event-bridge.ts"
import { currentInstance } from "#server/runtime/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { NotFoundError } from "#server/runtime/not-found-error.ts"
import { SessionCompaction } from "#server/session/compaction.ts"
import { SessionLLM } from "#server/session/llm.ts"
import { Permission } from "#server/session/permission.ts"
import { SessionProcessor } from "#server/session/processor.ts"
import { type Run, SessionRunState } from "#server/session/run-state.ts"
import { SessionStatus } from "#server/session/status.ts"
import { SystemPrompt } from "#server/session/system-prompt.ts"
import { makeTitle } from "#server/session/title.ts"
import { makeToolSet } from "#server/session/tool-set.ts"
import { makeAgentLookup, makeUserMessage, type PromptInput } from "#server/session/user-message.ts"
import { Instruction } from "#server/tool/instruction.ts"
import { ToolRegistry } from "#server/tool/registry.ts"

export class SessionPrompt extends Context.Service<
  SessionPrompt,
  {
    /** Once this returns, the message can't be lost any more. */
    readonly store: (input: PromptInput) => Effect.Effect<StoredMessage, unknown>
    /** Returns the answer to a stored message. */
    readonly answer: (message: StoredMessage) => Effect.Effect<StoredMessage, unknown>
    readonly cancel: (sessionID: string) => Effect.Effect<void>
    /** Replaces the conversation so far by a summary, and returns that. */
    readonly summarize: (input: {
      readonly sessionID: string
      readonly model: ModelRef
    }) => Effect.Effect<StoredMessage, unknown>
  }
>()("@kestrune/SessionPrompt") {
  static readonly layer = Layer.effect(
    SessionPrompt,
    Effect.gen(function* () {
      const compaction = yield* SessionCompaction
      const createUserMessage = yield* makeUserMessage
      const events = yield* EventV2Bridge
      const instructions = yield* Instruction
      const lookUpAgent = yield* makeAgentLookup
      const messages = yield* MessageV2
      const plugins = yield* Plugin
      const processors = yield* SessionProcessor
      const providers = yield* Provider
      const resolveTools = yield* makeToolSet
      const runs = yield* SessionRunState
      const sessions = yield* Session
      const status = yield* SessionStatus
      const systemPrompt = yield* SystemPrompt
      const title = yield* makeTitle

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

      /** The newest answer of a session; where there is none yet, the question. */
      const newest = Effect.fnUntraced(function* (sessionID: string) {
        const { items } = yield* messages.page({ sessionID, limit: 20 })
        const answer = items.findLast(({ info }) => info.role === "assistant") ?? items.at(-1)
        return answer ?? (yield* new NotFoundError({ message: `Session has no messages: ${sessionID}` }))
      })

      /**
       * Works until the newest message of the user is answered. Every round reads the conversation anew, so that a prompt
       * that came meanwhile is answered too, and does one thing: it writes a summary, or asks the model for one step.
       */
      const loop = Effect.fn("SessionPrompt.loop")(function* (sessionID: string, run: Run) {
        const session = yield* Effect.orDie(sessions.get(sessionID))
        let summariesInARow = 0
        let stepsWithoutReason = 0

        for (let step = 1; ; step++) {
          yield* status.set(sessionID, { type: "busy" })
          const history = yield* messages.filterCompacted(sessionID)
          for (const { info } of history) if (info.role === "user") run.sawMessage(info.id)
          const { user, finished, tasks } = latest(history)
          if (user === undefined) return yield* Effect.die(new Error(`no user message in session ${sessionID}`))
          if (isAnswered(history, user)) break

          if (step === 1) yield* inBackground("generate title", title(session, user.model, history))
          const model = yield* providers.getModel(user.model.providerID, user.model.modelID)

          const task = tasks.findLast((part): part is CompactionPart => part.type === "compaction")
          if (task !== undefined) {
            if ((yield* compaction.process({ messages: history, task, model })) === "stop") break
            continue
          }

          const isFull =
            finished !== undefined &&
            finished.summary !== true &&
            (yield* compaction.isOverflow({ tokens: finished.tokens, model }))
          if (isFull) {
            // Each summary has to make room for more than one further step.
            if (summariesInARow === 2) {
              yield* giveUp(finished, tooLong)
              break
            }
            summariesInARow++
            yield* compaction.create({ user, auto: true })
            continue
          }
          if (finished?.summary !== true) summariesInARow = 0

          const { outcome, message, calledTools } = yield* answer({ session, user, history, model, step })
          if (outcome === "stop") break
          if (outcome === "compact") {
            // The model refused the conversation. If a summary did not help, another one will not.
            if (summariesInARow > 0) {
              yield* giveUp(message, tooLong)
              break
            }
            summariesInARow++
            yield* compaction.create({ user, auto: true, overflow: true })
            continue
          }
          if (message.finish === "content-filter") {
            yield* giveUp(message, filtered)
            break
          }
          // Some servers never say why an answer ended. Asking on would never end either.
          stepsWithoutReason = message.finish === "unknown" && !calledTools ? stepsWithoutReason + 1 : 0
          if (stepsWithoutReason === 3) {
            yield* giveUp(message, withoutReason)
            break
          }
        }

        yield* inBackground("prune", compaction.prune(sessionID))
        return yield* newest(sessionID)
      })

      /** One step: the model sees the conversation, and writes or calls tools. */
      const answer = Effect.fn("SessionPrompt.step")(function* ({
        session,
        user,
        history,
        model,
        step
      }: {
        readonly session: SessionRecord
        readonly user: UserMessage
        readonly history: ReadonlyArray<StoredMessage>
        readonly model: ProviderModel
        readonly step: number
      }) {
        const agent = yield* lookUpAgent(user.agent)
        const { directory, worktree } = yield* currentInstance
        const assistantMessage: AssistantMessage = {
          id: generateID("message"),
          sessionID: session.id,
          role: "assistant",
          parentID: user.id,
          mode: agent.name,
          agent: agent.name,
          ...(user.model.variant !== undefined && { variant: user.model.variant }),
          path: { cwd: directory, root: worktree },
          cost: 0,
          tokens: EmptyTokens,
          modelID: model.id,
          providerID: model.providerID,
          time: { created: yield* Clock.currentTimeMillis }
        }
        const processor = yield* processors.create({ assistantMessage, model })
        const tools = yield* resolveTools({ agent, session, model, processor, messages: history })
        const { messages } = yield* plugins.trigger(
          "experimental.chat.messages.transform",
          {},
          { messages: toModelMessages(history, model) }
        )
        const servers = yield* systemPrompt.mcp(agent, session.permission)
        const system = [
          ...(yield* systemPrompt.environment(model)),
          ...(yield* instructions.system()),
          ...(servers === undefined ? [] : [servers])
        ]
        const isLast = step >= (agent.steps ?? Infinity)

        const outcome = yield* processor
          .process({
            agent,
            user,
            system,
            tools,
            model,
            sessionID: session.id,
            messages: isLast ? [...messages, { role: "user", content: lastStepText }] : messages,
            ...(session.parentID !== undefined && { parentSessionID: session.parentID }),
            ...(session.permission !== undefined && { permission: session.permission })
          })
          .pipe(Effect.ensuring(instructions.clear(assistantMessage.id)))
        return { outcome, message: processor.message(), calledTools: processor.calls.hasStarted() }
      }, Effect.scoped)

      const run = (sessionID: string, messageID: string) =>
        runs.ensureRunning({
          sessionID,
          messageID,
          work: (self) => telling(sessionID, loop(sessionID, self)),
          onInterrupt: newest(sessionID)
        })

      return SessionPrompt.of({
        store: Effect.fn("SessionPrompt.store")(function* (input) {
          const { sessionID, messageID } = input
          const sent =
            messageID && (yield* Effect.orElseSucceed(messages.get({ sessionID, messageID }), () => undefined))
          return sent || (yield* telling(sessionID, createUserMessage(input)))
        }),
        answer: ({ info }) => run(info.sessionID, info.id),
        cancel: runs.cancel,
        summarize: Effect.fn("SessionPrompt.summarize")(function* ({ sessionID, model }) {
          const { user } = latest(yield* messages.filterCompacted(sessionID))
          if (user === undefined) return yield* newest(sessionID)
          const request = yield* compaction.create({ user: { ...user, model }, auto: false })
          return yield* run(sessionID, request.id)
        })
      })
    })
  )
  static readonly node = LayerNode.make({
    service: SessionPrompt,
    layer: SessionPrompt.layer,
    dependencies: [
      Agent.node,
      EventV2Bridge.node,
      Image.node,
      Instruction.node,
      MCP.node,
      MessageV2.node,
      Permission.node,
      Plugin.node,
      Provider.node,
      Session.node,
      SessionCompaction.node,
      SessionLLM.node,
      SessionProcessor.node,
      SessionRunState.node,
      SessionStatus.node,
      SystemPrompt.node,
      ToolRegistry.node
    ]
  })
}

/**
 * The newest question has an answer that ended by itself. A summary answers only a user who asked for one; the turn that
 * it interrupted goes on.
 */
export const isAnswered = (history: ReadonlyArray<StoredMessage>, user: UserMessage) => {
  const question = history.find(({ info }) => info.id === user.id)
  const wantsSummary = question?.parts.some((part) => part.type === "compaction" && !part.auto) === true
  const answer = history.findLast(
    ({ info }) => info.role === "assistant" && (info.summary === true) === wantsSummary
  ) as StoredMessage<AssistantMessage> | undefined
  if (answer?.info.finish === undefined || answer.info.parentID !== user.id) return false
  const hasCalls = answer.parts.some((part) => part.type === "tool" && part.metadata?.["providerExecuted"] !== true)
  return !hasCalls && answer.info.finish !== "tool-calls" && answer.info.finish !== "unknown"
}

/** A word of the user's, since many models refuse to go on from one of their own. */
const lastStepText =
  "This is the last step for this request. Call no more tools; say what is done, what is not, and what you suggest next."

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
