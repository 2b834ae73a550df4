// Builds a complete response from the events of an answer.

import { type FinishReason, LLMEvent, type Usage } from "#server/llm/event.ts"
import { type AssistantMessage, ToolCallPart, ToolResultPart } from "#server/llm/message.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"

export interface LLMResponse {
  /**
   * The answer as an assistant message for the next request. Each block is one part, in the order in which they
   * started.
   */
  readonly message: AssistantMessage
  readonly events: readonly LLMEvent[]
  readonly usage: Usage | undefined
  readonly finishReason: FinishReason
  readonly text: string
  readonly reasoning: string
  readonly toolCalls: readonly (LLMEvent & { readonly type: "tool-call" })[]
}

interface BlockText {
  readonly text: string
  readonly providerMetadata?: ProviderMetadata
}
type ByID<Value> = Readonly<Record<string, Value>>

interface ResponseState {
  readonly events: readonly LLMEvent[]
  readonly message: AssistantMessage
  /** The open blocks. An id that is used again after its end event starts a new block. */
  readonly textParts: ByID<BlockText & { readonly contentIndex: number }>
  readonly reasoningParts: ResponseState["textParts"]
  readonly toolInputs: ByID<BlockText & { readonly name: string }>
  readonly usage?: Usage | undefined
  readonly finishReason?: FinishReason
}

export const emptyResponse: ResponseState = {
  events: [],
  message: { role: "assistant", content: [] },
  textParts: {},
  reasoningParts: {},
  toolInputs: {}
}

/** May be used by callers that show an answer while it arrives. */
export const reduceResponseState = (state: ResponseState, event: LLMEvent): ResponseState => ({
  ...applyEvent(state, event),
  events: [...state.events, event]
})

/** Folds all events at once. Unlike the reducer, it doesn't copy the event list for each of them. */
export function responseOf(events: readonly LLMEvent[]): LLMResponse {
  const { message, usage, finishReason = "unknown" } = events.reduce(applyEvent, emptyResponse)
  const joinText = (deltas: readonly BlockText[]) => deltas.map(({ text }) => text).join("")
  return {
    message,
    events,
    usage,
    finishReason,
    text: joinText(events.filter(LLMEvent.is.textDelta)),
    reasoning: joinText(events.filter(LLMEvent.is.reasoningDelta)),
    toolCalls: events.filter(LLMEvent.is.toolCall)
  }
}

function applyEvent(state: ResponseState, event: LLMEvent): ResponseState {
  const { content } = state.message
  switch (event.type) {
    case "text-start":
    case "text-delta":
    case "text-end":
      return writeBlock(state, "text", event)
    case "reasoning-start":
    case "reasoning-delta":
    case "reasoning-end":
      return writeBlock(state, "reasoning", event)
    case "tool-input-start":
    case "tool-input-delta":
    case "tool-input-end": {
      const input = { ...withDelta(state.toolInputs[event.id], event), name: event.name }
      return { ...state, toolInputs: { ...state.toolInputs, [event.id]: input } }
    }
    case "tool-call":
      return withContent(state, [...content, ToolCallPart.make(event)])
    case "tool-result":
      return withContent(state, [...content, ToolResultPart.make(event)])
    case "step-finish":
      return { ...state, usage: event.usage ?? state.usage }
    case "finish":
      return { ...state, usage: event.usage ?? state.usage, finishReason: event.reason }
    case "provider-error":
      return { ...state, finishReason: state.finishReason ?? "error" }
    case "tool-error":
      return state
  }
}

type Piece = Partial<BlockText> & { readonly type: string; readonly id: string }

function writeBlock(state: ResponseState, type: "text" | "reasoning", event: Piece): ResponseState {
  const { [event.id]: known, ...others } = state[`${type}Parts`]
  const isEnd = event.type.endsWith("-end")
  if (isEnd && known === undefined) return state
  const { content } = state.message
  const contentIndex = known?.contentIndex ?? content.length
  const written = withDelta(known, event)
  return {
    ...withContent(state, content.toSpliced(contentIndex, 1, { type, ...written })),
    [`${type}Parts`]: isEnd ? others : { ...others, [event.id]: { ...written, contentIndex } }
  }
}

const withDelta = (known: BlockText | undefined, { text = "", providerMetadata = known?.providerMetadata }: Piece) => ({
  text: (known?.text ?? "") + text,
  ...(providerMetadata && { providerMetadata })
})

const withContent = (state: ResponseState, content: AssistantMessage["content"]) => ({
  ...state,
  message: { ...state.message, content }
})
