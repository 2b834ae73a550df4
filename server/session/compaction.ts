// Keeps a long conversation usable: its older part becomes a summary, and old tool outputs can be cleared.

import { Clock, Context, Effect, Layer } from "effect"
import { generateID } from "#common/identifier.ts"
import {
  type AssistantMessage,
  type CompactionPart,
  type StoredMessage,
  type ToolPart,
  type UserMessage
} from "#common/message.ts"
import { type ProviderModel } from "#common/provider.ts"
import { EmptyTokens, type TokenUsage } from "#common/session.ts"
import { Agent } from "#server/config/agent.ts"
import { Config } from "#server/config/config.ts"
import { isNewer } from "#server/history/latest.ts"
import { Session } from "#server/history/session.ts"
import { Provider } from "#server/provider/provider.ts"
import { currentInstance } from "#server/runtime/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { estimateTokens, select } from "#server/session/compaction-select.ts"
import { serialize, summaryRequest } from "#server/session/compaction-text.ts"
import { SessionProcessor } from "#server/session/processor.ts"
import { usable } from "#server/session/usable.ts"

/** Recent messages that stay as they are, in tokens. */
const tailTokens = 8000
/** The newest tool outputs are never cleared, and clearing has to be worth the lost prompt cache. */
const protectedTokens = 40_000
const worthwhileTokens = 20_000

export class SessionCompaction extends Context.Service<
  SessionCompaction,
  {
    /** Whether what a step has used up leaves no room for the next one. */
    readonly isOverflow: (input: {
      readonly tokens: TokenUsage
      readonly model: ProviderModel
    }) => Effect.Effect<boolean>
    /** Asks for a summary; the turn loop then makes it. */
    readonly create: (input: {
      /** The message whose agent, model and settings the summary's successors go on with. */
      readonly user: UserMessage
      readonly auto: boolean
      readonly overflow?: boolean
    }) => Effect.Effect<UserMessage>
    /** Writes the summary that a message asks for; "stop" when there is none. */
    readonly process: (input: {
      readonly messages: ReadonlyArray<StoredMessage>
      readonly task: CompactionPart
      readonly model: ProviderModel
    }) => Effect.Effect<"continue" | "stop">
    readonly prune: (sessionID: string) => Effect.Effect<void>
  }
>()("@kestrune/SessionCompaction") {
  static readonly layer = Layer.effect(
    SessionCompaction,
    Effect.gen(function* () {
      const agents = yield* Agent
      const config = yield* Config
      const flags = yield* RuntimeFlags
      const processors = yield* SessionProcessor
      const providers = yield* Provider
      const sessions = yield* Session

      const room = Effect.fnUntraced(function* (model: ProviderModel) {
        return usable({ cfg: yield* config.get(), model, outputTokenMax: flags.outputTokenMax })
      })

      return SessionCompaction.of({
        isOverflow: Effect.fn("SessionCompaction.isOverflow")(function* ({ tokens, model }) {
          if ((yield* config.get()).compaction?.auto === false || model.limit.context === 0) return false
          const { input, output, reasoning, cache } = tokens
          return input + output + reasoning + cache.read + cache.write >= (yield* room(model))
        }),

        create: Effect.fn("SessionCompaction.create")(function* ({ user, auto, overflow }) {
          const request = yield* sessions.updateMessage({
            ...user,
            id: generateID("message"),
            time: { created: yield* Clock.currentTimeMillis }
          })
          yield* sessions.updatePart({
            id: generateID("part"),
            sessionID: user.sessionID,
            messageID: request.id,
            type: "compaction",
            auto,
            ...(overflow !== undefined && { overflow })
          })
          return request
        }),

        process: Effect.fn("SessionCompaction.process")(function* ({ messages, task, model: sessionModel }) {
          const request = messages.find(({ info }) => info.id === task.messageID)?.info
          if (request?.role !== "user") return "stop"
          const agent = yield* agents.get("compaction")
          if (agent === undefined) return yield* Effect.die(new Error('the agent "compaction" is missing'))
          const own = agent.model && providers.getModel(agent.model.providerID, agent.model.modelID)
          const model = own === undefined ? sessionModel : yield* Effect.orElseSucceed(own, () => sessionModel)

          const { compaction } = yield* config.get()
          const space = (yield* room(sessionModel)) || Infinity
          // A request that failed before stands first, and what it speaks of behind it.
          const before = messages.filter(({ info }) => isNewer(request, info))
          const { head, tailStartID } = select(before, {
            budget: compaction?.preserve_recent_tokens ?? Math.min(tailTokens, space / 4),
            ...(compaction?.tail_turns !== undefined && { tailTurns: compaction.tail_turns })
          })
          if (tailStartID !== undefined) yield* sessions.updatePart({ ...task, tail_start_id: tailStartID })

          const { directory, worktree } = yield* currentInstance
          const assistantMessage: AssistantMessage = {
            id: generateID("message"),
            sessionID: request.sessionID,
            role: "assistant",
            parentID: request.id,
            mode: agent.name,
            agent: agent.name,
            path: { cwd: directory, root: worktree },
            cost: 0,
            tokens: EmptyTokens,
            modelID: model.id,
            providerID: model.providerID,
            time: { created: yield* Clock.currentTimeMillis },
            summary: true
          }
          const processor = yield* processors.create({ assistantMessage, model })
          const conversation = serialize(head, ((yield* room(model)) || 100_000) * 3)
          const outcome = yield* processor.process({
            agent,
            user: request,
            system: [],
            tools: {},
            model,
            sessionID: request.sessionID,
            messages: [{ role: "user", content: summaryRequest(conversation) }]
          })
          return outcome === "continue" ? "continue" : "stop"
        }, Effect.scoped),

        prune: Effect.fn("SessionCompaction.prune")(function* (sessionID) {
          if ((yield* config.get()).compaction?.prune !== true) return
          const messages = yield* Effect.orElseSucceed(sessions.messages({ sessionID }), () => [])
          const old = clearable(messages)
          const tokens = old.reduce((sum, { state }) => sum + estimateTokens(state.output), 0)
          if (tokens < worthwhileTokens) return
          const compacted = yield* Clock.currentTimeMillis
          for (const { part, state } of old) {
            yield* sessions.updatePart({ ...part, state: { ...state, time: { ...state.time, compacted } } })
          }
          yield* Effect.logInfo("pruned", { "session.id": sessionID, outputs: old.length, tokens })
        })
      })
    })
  )
  static readonly node = LayerNode.make({
    service: SessionCompaction,
    layer: SessionCompaction.layer,
    dependencies: [Agent.node, Config.node, RuntimeFlags.node, SessionProcessor.node, Provider.node, Session.node]
  })
}

type Output = { readonly part: ToolPart; readonly state: Extract<ToolPart["state"], { status: "completed" }> }

/** The outputs before the last two turns and the newest protected ones, back to the last summary. */
export const clearable = (messages: ReadonlyArray<StoredMessage>): ReadonlyArray<Output> => {
  const found: Array<Output> = []
  let turns = 0
  let tokens = 0
  for (const { info, parts } of messages.toReversed()) {
    if (info.role === "user") turns++
    if (turns < 2) continue
    if (info.role === "assistant" && info.summary === true) return found
    for (const part of parts.toReversed()) {
      if (part.type !== "tool" || part.state.status !== "completed") continue
      if (part.state.time.compacted !== undefined) return found
      tokens += estimateTokens(part.state.output)
      if (tokens > protectedTokens) found.push({ part, state: part.state })
    }
  }
  return found
}
