// A whole answer, folded from its events.

import { type FinishReason, type LLMEvent, type Usage } from "#server/llm/event.ts"
import { type AssistantMessage } from "#server/llm/message.ts"

export interface LLMResponse {
  /** As the next request repeats it: each block one part, in the order in which they began. */
  readonly message: AssistantMessage
  readonly finishReason?: FinishReason
  readonly usage?: Usage
}

export interface ResponseState extends LLMResponse {
  /** Where in the message the open blocks stand. */
  readonly open: Readonly<Record<string, number>>
}

export const emptyResponse: ResponseState = { message: { role: "assistant", content: [] }, open: {} }

export const reduceResponseState = (state: ResponseState, event: LLMEvent): ResponseState => {
  const { content } = state.message
  const withContent = (content: AssistantMessage["content"]) => ({ ...state, message: { ...state.message, content } })

  switch (event.type) {
    case "text-start":
    case "reasoning-start": {
      const type = kindOf(event.type)
      const open = { ...state.open, [`${type}:${event.id}`]: content.length }
      return { ...withContent([...content, { type, text: "" }]), open }
    }
    case "text-delta":
    case "reasoning-delta":
    case "text-end":
    case "reasoning-end": {
      const place = state.open[`${kindOf(event.type)}:${event.id}`]
      return withContent(
        content.map((part, index) => {
          if (index !== place || (part.type !== "text" && part.type !== "reasoning")) return part
          const { providerMetadata } = event
          return {
            ...part,
            text: part.text + ("text" in event ? event.text : ""),
            ...(providerMetadata && { providerMetadata })
          }
        })
      )
    }
    case "tool-call":
    case "tool-result":
      return withContent([...content, event])
    case "finish":
      return { ...state, finishReason: event.reason, ...(event.usage && { usage: event.usage }) }
    case "provider-error":
      return { ...state, finishReason: state.finishReason ?? "error" }
    default:
      return state
  }
}

const kindOf = (type: `${"text" | "reasoning"}-${string}`) => (type.startsWith("text") ? "text" : "reasoning")
