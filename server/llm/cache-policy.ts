// Marks the parts of a request up to which the provider should cache the conversation. Cached tokens are cheaper.

import type { CacheHint, ContentPart, Message } from "#server/llm/message.ts"
import { LLMRequest } from "#server/llm/model.ts"
import type { CacheMarks } from "#server/llm/request.ts"

const policies: Readonly<Record<"auto" | "none", CacheMarks>> = {
  // The previous answer and the newest message: the next request finds the conversation up to here in the cache.
  auto: { tools: true, system: true, messages: { tail: 2 } },
  none: {}
}

/** Adds the cache marks that the request's policy asks for. A part that already has a mark keeps it. */
export function applyCachePolicy<Request extends LLMRequest>(request: Request): Request {
  const { model, cache = "none", tools, system, messages } = request
  const marks = typeof cache === "string" ? policies[cache] : cache
  if (model.route.breakpointCap === undefined || !(marks.tools || marks.system || marks.messages)) return request
  const hint: CacheHint = { type: "ephemeral", ...(marks.ttlSeconds !== undefined && { ttlSeconds: marks.ttlSeconds }) }
  return LLMRequest.update(request, {
    tools: marks.tools ? markAt(tools, tools.length - 1, hint) : tools,
    system: marks.system ? markAt(system, system.length - 1, hint) : system,
    messages: marks.messages ? markMessages(messages, marks.messages, hint) : messages
  })
}

/** Removes the marks beyond `cap`, from the end of the request. Providers refuse a request with too many. */
export function capBreakpoints<Request extends LLMRequest>(request: Request, cap: number) {
  let count = 0
  const withoutExcessMarks = <Part extends Markable>(parts: readonly Part[]) =>
    parts.map((part) => (part.cache === undefined || ++count <= cap ? part : { ...part, cache: undefined }))
  const tools = withoutExcessMarks(request.tools)
  const system = withoutExcessMarks(request.system)
  const messages = request.messages.map((message) => ({
    ...message,
    content: withoutExcessMarks<ContentPart>(message.content)
  }))
  const dropped = Math.max(count - cap, 0)
  return { capped: dropped === 0 ? request : { ...request, tools, system, messages }, dropped }
}

function markMessages(messages: readonly Message[], selection: CacheMarks["messages"] & {}, hint: CacheHint) {
  const latest = messages.findLastIndex(
    ({ role }) => role === (selection === "latest-assistant" ? "assistant" : "user")
  )
  const isMarked = (index: number) =>
    typeof selection === "string" ? index === latest : index >= messages.length - selection.tail
  return messages.map((message, index) => (isMarked(index) ? markEnd(message, hint) : message))
}

function markEnd(message: Message, hint: CacheHint) {
  const parts: readonly ContentPart[] = message.content
  const text = parts.findLastIndex(({ type }) => type === "text")
  // Reasoning parts can't carry a mark.
  const index = text >= 0 ? text : parts.findLastIndex(({ type }) => type !== "reasoning")
  return { ...message, content: markAt(parts, index, hint) } as Message
}

interface Markable {
  readonly cache?: CacheHint
}

const markAt = <Part extends Markable>(parts: readonly Part[], markedIndex: number, cache: CacheHint) =>
  parts.map((part, index) => (index === markedIndex ? { cache, ...part } : part))
