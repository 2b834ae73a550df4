// Shortens a conversation that no longer fits its model: a summary replaces all but the newest messages.

import { Effect, Result, Stream } from "effect"
import { generateID } from "#common/identifier.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import type { AssistantItem, SessionMessage, ToolItem } from "#common/records/v2/message.ts"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import { type ConfigV2, settingsOf } from "#server/config/location/config.ts"
import type { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { LLMClient } from "#server/llm/client.ts"
import { LLM } from "#server/llm/llm.ts"
import type { ContentPart } from "#server/llm/message.ts"
import type { LLMRequest } from "#server/llm/model.ts"
import { makeRepetitionFilter, mapNewestFirst, type ResultFilter } from "#server/session/compaction/repeated-results.ts"
import { attachmentTokens, estimateTokens } from "#server/session/compaction/select.ts"
import { shorten, summaryTemplate } from "#server/session/compaction/text.ts"
import { filteredError } from "#server/session/loop/progress.ts"
import { makeAttachedTexts } from "#server/session/v2/attached-texts.ts"
import { streamAnswer } from "#server/session/v2/stream-answer.ts"

/** In tokens. Reduced for a small context window, in which every step would otherwise begin with another summary. */
const defaults = { buffer: 20_000, keep: 8_000, summary: 8_000 }

/** In tokens. A summary of less text would be useless. */
const minRoom = 500

interface CompactionInput {
  readonly sessionID: string
  readonly announce: ReturnType<typeof makeSessionPublisher>
  /** The request of the next step. */
  readonly request: LLMRequest
  readonly info: ModelV2
  /** The last summary and everything after it. */
  readonly messages: readonly SessionMessage[]
  /** "auto", or "manual" if the user has asked for the summary. `messageID` then names the message for it. */
  readonly reason?: string
  readonly messageID?: string
  /** The model's context window in tokens, if it has named it when it refused the request. */
  readonly refusedWindow?: number | undefined
}

export const makeCompaction = Effect.fnUntraced(function* (config: ConfigV2["Service"]) {
  const client = yield* LLMClient
  const attachedTexts = yield* makeAttachedTexts
  const compactionSettings = settingsOf(yield* config.entries()).flatMap(({ compaction }) => compaction ?? [])
  const settings = {
    auto: compactionSettings.findLast(({ auto }) => auto !== undefined)?.auto ?? true,
    buffer: compactionSettings.findLast(({ buffer }) => buffer !== undefined)?.buffer,
    keep: compactionSettings.findLast(({ keep }) => keep?.tokens !== undefined)?.keep?.tokens
  }

  /** Returns how many tokens a conversation may have. */
  const roomIn = ({ context, reply }: Window) =>
    context - Math.max(reply, settings.buffer ?? Math.min(defaults.buffer, context / 4))

  /** Writes a summary. Returns false if that isn't possible. */
  const compactAfterOverflow = Effect.fn("SessionCompaction.compactAfterOverflow")(function* (input: CompactionInput) {
    const { sessionID, announce, request, info, messages, reason = "auto", messageID = generateID("message") } = input
    const known = windowOf(request) ?? { context: requestTokens(request), reply: 0 }
    // The window may be smaller than the settings say.
    const { refusedWindow = Infinity } = input
    const window = refusedWindow < known.context ? { context: refusedWindow, reply: 0 } : known

    const previous = messages.find((message) => message.type === "compaction")
    const fitting = select(messages, settings.keep ?? Math.min(defaults.keep, roomIn(window) / 4))
    // A user who asks for a summary gets one of a short conversation too.
    const selection = reason === "manual" && fitting?.head === "" ? select(messages, 0) : fitting
    if (selection === undefined || (selection.head === "" && previous === undefined)) return false

    const maxSummaryTokens = Math.min(defaults.summary, Math.floor(window.context / 4))
    const maxTokens = Math.min(window.reply || maxSummaryTokens, maxSummaryTokens)
    const promptFor = (head: string) =>
      buildPrompt(
        [previous?.recent ?? "", head].filter((text) => text !== ""),
        previous?.summary
      )
    const room = window.context - maxTokens - estimateTokens(promptFor(""))
    if (room <= 0) return false

    const summarize = Effect.fnUntraced(function* (room: number): Effect.fn.Return<string> {
      const { model, http } = request
      const prompt = promptFor(shortenToFit(selection.head, room))
      const answer = streamAnswer(
        client,
        LLM.request({ model, http, prompt, generation: { maxTokens }, retries: 2 }),
        info
      )
      let summary = ""
      let failure: { readonly message: string; readonly classification?: string } | undefined
      const outcome = yield* Effect.result(
        Stream.runForEach(answer, (event) => {
          if (event.type === "provider-error") failure = event
          if (event.type === "finish" && event.reason === "content-filter") failure = filteredError.data
          if (event.type !== "text-delta") return Effect.void
          summary += event.text
          return announce(SessionEvent.CompactionDelta, { text: event.text })
        })
      )
      if (Result.isFailure(outcome)) failure = outcome.failure.reason
      if (failure === undefined) return summary
      yield* Effect.logWarning("no summary was written", { reason: failure.message })
      // Tables of numbers have more tokens than estimated from their size.
      const isTooLong = failure.classification === "context-overflow" && room > minRoom
      return isTooLong ? yield* summarize(room / 2) : ""
    })

    yield* announce(SessionEvent.CompactionStarted, { messageID, reason })
    const summary = yield* summarize(room)
    if (summary.trim() === "") return false

    const attachments = yield* attachedTexts.list(sessionID)
    const recent = [attachments, selection.recent].filter((text) => text !== "").join("\n\n")
    yield* announce(SessionEvent.CompactionEnded, { messageID, reason, text: summary, recent })
    return true
  })

  return {
    compactAfterOverflow,
    compactIfNeeded: Effect.fn("SessionCompaction.compactIfNeeded")(function* (input: CompactionInput) {
      const window = windowOf(input.request)
      if (!settings.auto || window === undefined) return false
      return requestTokens(input.request) > roomIn(window) && (yield* compactAfterOverflow(input))
    })
  }
})

interface Window {
  readonly context: number
  readonly reply: number
}

/**
 * Returns how much the model can read and how long its answer may get, or undefined if that is unknown. Many small
 * models allow their whole window for the answer, which would leave no room for the prompt.
 */
function windowOf({ model, generation }: LLMRequest): Window | undefined {
  const { context = 0, output = 0 } = { ...model.route.defaults.limits, ...model.defaults?.limits }
  const reply = generation?.maxTokens ?? output
  return context > 0 ? { context, reply: reply > context / 2 ? Math.floor(context / 4) : reply } : undefined
}

/**
 * Shortens the text to this number of tokens. A conversation that is longer than the model's window could otherwise
 * never continue.
 */
function shortenToFit(text: string, tokens: number) {
  let length = text.length
  while (length > 0 && estimateTokens(shorten(text, length)) > tokens) length = Math.floor(length * 0.8)
  return shorten(text, length)
}

function requestTokens({ system, messages, tools }: LLMRequest) {
  const parts = [...system, ...messages.flatMap(({ content }): readonly ContentPart[] => content)]
  return parts.reduce((sum, part) => sum + partTokens(part), estimateTokens(JSON.stringify(tools)))
}

function partTokens(part: ContentPart): number {
  switch (part.type) {
    case "text":
    case "reasoning":
      return estimateTokens(part.text)
    case "media":
      return attachmentTokens(part.mediaType, part.data.length)
    case "tool-call":
      return estimateTokens(JSON.stringify(part.input))
    case "tool-result": {
      const { type, value } = part.result
      if (type !== "content") return estimateTokens(JSON.stringify(value) ?? "")
      return value.reduce(
        (sum, item) =>
          sum + (item.type === "text" ? estimateTokens(item.text) : attachmentTokens(item.mime, item.uri.length)),
        0
      )
    }
  }
}

/** The maximum length of a tool's result, in characters. */
const resultLength = 4000

/** Returns an empty string for a message without text. */
function serialize(message: SessionMessage, filter?: ResultFilter): string {
  switch (message.type) {
    case "user": {
      const files = (message.files ?? []).map(({ mime, name, uri }) => `[Attached ${mime}: ${name ?? uri}]`)
      return [`[User]: ${message.text}`, ...files].join("\n")
    }
    case "assistant":
      return mapNewestFirst(message.content, (item) => answerLines(item, filter))
        .flat()
        .join("\n")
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

function answerLines(item: AssistantItem, filter?: ResultFilter): readonly string[] {
  if (item.type === "text") return [`[Assistant]: ${item.text}`]
  if (item.type === "reasoning") return item.text === "" ? [] : [`[Assistant reasoning]: ${item.text}`]
  return callLines(item, filter)
}

function callLines({ name, state }: ToolItem, filter?: ResultFilter): readonly string[] {
  const input = typeof state.input === "string" ? state.input : JSON.stringify(state.input)
  const call = `[Assistant tool call]: ${name}(${input})`
  if (state.status === "error") return [call, `[Tool error]: ${state.error.message}`]
  if (state.status !== "completed") return [call]
  const content = state.content.length === 0 ? JSON.stringify(state.structured) : state.content.map(toText).join("\n")
  const output = shorten(content, resultLength)
  return [call, `[Tool result]: ${filter?.(name, state.input, output) ?? output}`]
}

type ToolContentItem = Extract<ToolItem["state"], { readonly status: "completed" }>["content"][number]
const toText = (item: ToolContentItem) =>
  item.type === "text" ? item.text : `[Attached ${item.mime}: ${item.name ?? "file"}]`

interface Selection {
  /** The text to summarise. `recent` stays as it is. */
  readonly head: string
  readonly recent: string
}

/** Keeps the newest messages that fit into the budget. Returns undefined if no message has any text. */
export function select(messages: readonly SessionMessage[], budget: number): Selection | undefined {
  const texts = messages.map((message) => serialize(message))
  if (texts.every((text) => text === "")) return undefined
  let headLength = texts.length
  for (let remainingTokens = budget; headLength > 0; headLength--) {
    remainingTokens -= estimateTokens(texts[headLength - 1]!)
    if (remainingTokens < 0) break
  }
  const filter = makeRepetitionFilter()
  const head = mapNewestFirst(messages.slice(0, headLength), (message) => serialize(message, filter))
  return { head: joinTexts(head), recent: joinTexts(texts.slice(headLength)) }
}

const joinTexts = (texts: readonly string[]) => texts.filter((text) => text !== "").join("\n\n")

export function buildPrompt(context: readonly string[], previous?: string) {
  const conversation = `Here is the conversation so far:\n\n<conversation>\n${context.join("\n\n")}\n</conversation>`
  if (previous === undefined) {
    const task =
      "Create a new anchored summary from the conversation history in the <conversation> tags above so another coding agent can continue the work."
    return [conversation, task, summaryTemplate].join("\n\n")
  }
  const prior = `Here is the summary of the conversation before the <conversation> above:\n\n<prior-summary>\n${previous}\n</prior-summary>`
  return [conversation, prior, updateInstructions, summaryTemplate].join("\n\n")
}

const updateInstructions = `Bring the prior summary up to date with the conversation above, so that another agent can continue the work from it alone. Keep all of it that still holds, correct what has changed, and move finished work to what is done. What you leave out is forgotten.`
