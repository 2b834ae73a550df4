// Keeps a long conversation usable: its older part becomes a summary, and old tool outputs can be cleared.

import { Clock, Context, Effect, Layer, Struct } from "effect"
import { generateID } from "#common/identifier.ts"
import {
  type CompactionPart,
  ContextOverflowError,
  type StoredMessage,
  type UserMessage
} from "#common/records/message.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import type { TokenUsage } from "#common/records/session.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { Config } from "#server/config/config.ts"
import { isNewer, latest } from "#server/history/latest.ts"
import { Session } from "#server/history/session/session.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { fittingTokens, withheldTokens } from "#server/history/tool-result.ts"
import { Documents } from "#server/project/document/documents.ts"
import type { ModelNotFoundError } from "#server/provider/error.ts"
import { Provider } from "#server/provider/provider.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { emptyAnswer } from "#server/session/answer/empty.ts"
import { bytesPerToken, minBytesPerToken } from "#server/session/compaction/bytes-per-token.ts"
import {
  type CompletedCall,
  newestResults,
  shortTokens,
  tooLongResults
} from "#server/session/compaction/newest-results.ts"
import { noteAfterSummary } from "#server/session/compaction/note.ts"
import {
  estimateMessage,
  estimateMessages,
  estimateTokens,
  partTokens,
  select
} from "#server/session/compaction/select.ts"
import { summaryRequest } from "#server/session/compaction/text.ts"
import { isOverflow, usable } from "#server/session/context-window.ts"
import { SessionProcessor } from "#server/session/processor.ts"
import { filesBefore, makeAttachmentList } from "#server/session/request/attached-text.ts"

/** How many tokens of recent messages stay as they are. */
const tailTokens = 8000
/** How many characters of the user's earlier messages are repeated behind the summary. */
const wordsLength = 4000
/** Assumed for models whose context window is unknown. */
const unknownWindow = 100_000
/**
 * In tokens. The newest tool outputs are never cleared, and clearing must save enough to be worth losing the prompt
 * cache.
 */
const protectedTokens = 40_000
const minClearedTokens = 20_000
/** The output of these tools stays relevant for the whole conversation. */
const protectedTools = ["skill"]

export class SessionCompaction extends Context.Service<
  SessionCompaction,
  {
    /** Whether the tokens of a step leave no room for the next one. */
    readonly isOverflow: (input: {
      readonly tokens: TokenUsage
      readonly model: ProviderModel
    }) => Effect.Effect<boolean>
    /**
     * Stores a request for a summary. The agent loop then writes the summary, and continues with the agent, model and
     * settings given here.
     */
    readonly create: (
      input: Pick<UserMessage, "sessionID" | "agent" | "agentLimit" | "model" | "tools" | "system" | "format"> & {
        readonly auto: boolean
        readonly overflow?: boolean
      }
    ) => Effect.Effect<UserMessage>
    /**
     * Writes the summary that the message `parentID` asks for. Returns "stop" if that failed. `refusedWindow` is the
     * context window in tokens that the model has named when it refused the conversation.
     */
    readonly process: (input: {
      readonly messages: readonly StoredMessage[]
      readonly parentID: string
      readonly sessionID: string
      readonly refusedWindow?: number | undefined
    }) => Effect.Effect<"continue" | "stop", ModelNotFoundError>
    /**
     * Withholds the newest tool results if not even a summary of everything else would make room for them. Returns false
     * if a summary helps. `window` is the model's context window in tokens, or 0 if it is unknown.
     */
    readonly withholdResults: (history: readonly StoredMessage[], window: number) => Effect.Effect<boolean>
    readonly prune: (input: { readonly sessionID: string }) => Effect.Effect<void>
  }
>()("@kestrune/SessionCompaction") {
  static readonly layer = Layer.effect(SessionCompaction, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionCompaction,
    layer: SessionCompaction.layer,
    dependencies: [
      Agent.node,
      Config.node,
      Documents.node,
      FSUtil.node,
      RuntimeFlags.node,
      SessionProcessor.node,
      Provider.node,
      Session.node,
      SessionTodo.node
    ]
  })
}

function* make() {
  const agents = yield* Agent
  const config = yield* Config
  const listAttachments = yield* makeAttachmentList
  const { outputTokenMax } = yield* RuntimeFlags
  const processors = yield* SessionProcessor
  const providers = yield* Provider
  const sessions = yield* Session
  const todoLists = yield* SessionTodo

  /** Stores what the model needs beside a summary. The messages from `firstKept` on stay in the conversation. */
  const storeNote = Effect.fnUntraced(function* (request: CompactionPart, firstKept: string, length: number) {
    const { sessionID, messageID, auto: isAutomatic } = request
    const all = yield* Effect.orElseSucceed(sessions.messages({ sessionID }), () => [])
    const end = all.findIndex(({ info }) => info.id === firstKept)
    const todos = yield* todoLists.get(sessionID)
    const note = noteAfterSummary({ messages: all.slice(0, end), todos, length, isAutomatic })
    for (const text of [...note, yield* listAttachments(filesBefore(all, messageID))]) {
      if (text === "") continue
      const id = generateID("part")
      yield* sessions.updatePart({ id, sessionID, messageID, type: "text", text, synthetic: true })
    }
  })

  return SessionCompaction.of({
    isOverflow: Effect.fn("SessionCompaction.isOverflow")(function* ({ tokens, model }) {
      return isOverflow({ cfg: yield* config.get(), model, outputTokenMax, tokens })
    }),

    create: Effect.fn("SessionCompaction.create")(function* (input) {
      const { sessionID } = input
      const messageID = generateID("message")
      const { info } = yield* sessions.addMessage<UserMessage>({
        info: {
          id: messageID,
          role: "user",
          time: { created: yield* Clock.currentTimeMillis },
          ...Struct.pick(input, ["sessionID", "agent", "agentLimit", "model", "tools", "system", "format"])
        },
        parts: [
          {
            id: generateID("part"),
            sessionID,
            messageID,
            type: "compaction",
            ...Struct.pick(input, ["auto", "overflow"])
          }
        ]
      })
      return info
    }),

    process: Effect.fn("SessionCompaction.process")(function* ({
      messages,
      parentID,
      sessionID,
      refusedWindow = Infinity
    }) {
      const { info: request, parts = [] } = messages.find(({ info }) => info.id === parentID) ?? {}
      const task = parts.find((part) => part.type === "compaction")
      if (request?.role !== "user" || task === undefined) return "stop"
      const agent = yield* agents.get("compaction")
      if (agent === undefined) return yield* Effect.die(new Error('the agent "compaction" is missing'))
      const { providerID, modelID } = request.model
      const sessionModel = yield* providers.getModel(providerID, modelID)
      const agentModel = agent.model && providers.getModel(agent.model.providerID, agent.model.modelID)
      const model =
        agentModel === undefined ? sessionModel : yield* Effect.orElseSucceed(agentModel, () => sessionModel)

      const cfg = yield* config.get()
      const usableTokensOf = (model: ProviderModel) => usable({ cfg, model, outputTokenMax }) || unknownWindow
      // A prompt may have arrived after the request.
      const earlierMessages = messages.filter(({ info }) => isNewer(request, info))
      // The window may be smaller than the settings say, so what a model has refused is measured by its own length. Each
      // further refusal leaves a quarter of the rest.
      const isRefused =
        task.overflow === true || ContextOverflowError.isInstance(latest(earlierMessages).assistant?.error)
      const refusedTokens = isRefused ? Math.min(refusedWindow, estimateMessages(earlierMessages)) : Infinity
      const readableTokens = Math.min(usableTokensOf(sessionModel), refusedTokens)
      // The model hasn't read them yet. They fit beside the summary, or they would have been withheld.
      const { message: calls, results } = newestResults(earlierMessages)
      const unreadTokens = isRefused && calls && results.length > 0 ? estimateMessage(calls) : 0
      const { head, tail_start_id } = select(earlierMessages, {
        budget: Math.max(
          unreadTokens,
          Math.min(
            cfg.compaction?.preserve_recent_tokens ?? Math.min(tailTokens, readableTokens / 4),
            refusedTokens / 4
          )
        ),
        ...(cfg.compaction?.tail_turns !== undefined && { tailTurns: cfg.compaction.tail_turns })
      })
      if (tail_start_id !== undefined) yield* sessions.updatePart({ ...task, tail_start_id })

      // Only the first attempt relies on what the model has counted before, and on the window that it has named, of which
      // the summary needs a part. Each refusal of another one halves the length of the next, or the conversation could
      // never continue.
      const minBytes = shortTokens * 4
      const cautiousBytes = Math.min(usableTokensOf(model), refusedTokens) * minBytesPerToken
      const isWindowKnown = !isRefused || refusedWindow < Infinity
      const knownTokens = Math.min(usableTokensOf(model), refusedWindow * 0.75)
      let maxBytes = isWindowKnown ? knownTokens * bytesPerToken(earlierMessages, model) : cautiousBytes
      const assistantMessage = { ...(yield* emptyAnswer(request, agent, model)), summary: true }
      for (;;) {
        const processor = yield* processors.create({ assistantMessage, sessionID, model })
        const outcome = yield* processor.process({
          agent,
          user: request,
          system: [],
          tools: {},
          model,
          sessionID,
          messages: [{ role: "user", content: summaryRequest(head, Math.max(maxBytes, minBytes)) }]
        })
        if (outcome === "continue") break
        if (!ContextOverflowError.isInstance(processor.message.error) || maxBytes <= minBytes) return "stop"
        maxBytes = maxBytes > cautiousBytes ? cautiousBytes : maxBytes / 2
      }
      yield* storeNote(task, tail_start_id ?? parentID, Math.min(wordsLength, readableTokens / 8))
      return "continue"
    }, Effect.scoped),

    withholdResults: Effect.fn("SessionCompaction.withholdResults")(function* (history, window) {
      const { results, fitting } = tooLongResults(history, window)
      const tokens = results.reduce((sum, { part }) => sum + partTokens(part), 0)
      const compacted = yield* Clock.currentTimeMillis
      for (const { part, state } of results) {
        const metadata = {
          ...state.metadata,
          [withheldTokens]: Number(tokens.toPrecision(2)),
          ...(fitting !== undefined && { [fittingTokens]: Number(fitting.toPrecision(2)) })
        }
        yield* sessions.updatePart({ ...part, state: { ...state, metadata, time: { ...state.time, compacted } } })
      }
      return results.length > 0
    }),

    prune: Effect.fn("SessionCompaction.prune")(function* ({ sessionID }) {
      if ((yield* config.get()).compaction?.prune !== true) return
      yield* Effect.logInfo("pruning", { "session.id": sessionID })
      const messages = yield* Effect.orElseSucceed(sessions.messages({ sessionID }), () => [])
      const old = clearable(messages)
      const pruned = old.reduce((sum, { state }) => sum + estimateTokens(state.output), 0)
      yield* Effect.logInfo("found", { pruned })
      if (pruned <= minClearedTokens) return
      const compacted = yield* Clock.currentTimeMillis
      for (const { part, state } of old) {
        yield* sessions.updatePart({ ...part, state: { ...state, time: { ...state.time, compacted } } })
      }
      yield* Effect.logInfo("pruned", { count: old.length })
    })
  })
}

/**
 * Returns the tool outputs that can be cleared: those since the last summary, except for the last two turns and the
 * newest `protectedTokens`.
 */
export function clearable(messages: readonly StoredMessage[]): readonly CompletedCall[] {
  const found: CompletedCall[] = []
  let turns = 0
  let tokens = 0
  for (const { info, parts } of messages.toReversed()) {
    if (info.role === "user") turns++
    if (turns < 2) continue
    if (info.role === "assistant" && info.summary === true) return found
    for (const part of parts.toReversed()) {
      if (part.type !== "tool" || part.state.status !== "completed" || protectedTools.includes(part.tool)) continue
      if (part.state.metadata[withheldTokens] !== undefined) continue
      if (part.state.time.compacted !== undefined) return found
      tokens += estimateTokens(part.state.output)
      if (tokens > protectedTokens) found.push({ part, state: part.state })
    }
  }
  return found
}
