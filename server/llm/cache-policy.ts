// What a provider keeps of a conversation is cheap to read again. The marks say up to where.

import { type LLMRequest } from "#server/llm/model.ts"

/** The first two system texts change least, and the last two messages are where the next request goes on. */
export const applyCachePolicy = (request: LLMRequest): LLMRequest => {
  if (request.cache !== "auto") return request
  const { system, messages } = request
  return {
    ...request,
    system: system.map((part, index) => (index < 2 ? mark(part) : part)),
    messages: messages.map((message, index) => (index < messages.length - 2 ? message : markEnd(message)))
  }
}

const mark = <Part extends object>(part: Part) => ({ ...part, cache: true as const })

/** Thinking can't carry a mark. */
const markEnd = <M extends LLMRequest["messages"][number]>(message: M): M => {
  const parts: ReadonlyArray<M["content"][number]> = message.content
  const last = parts.findLast(({ type }) => type !== "reasoning")
  return { ...message, content: parts.map((part) => (part === last ? mark(part) : part)) }
}
