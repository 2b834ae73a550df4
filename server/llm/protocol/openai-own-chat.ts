// Chat Completions as OpenAI itself speaks it: it refuses what other servers have added to it.

import { type Message } from "#server/llm/message.ts"
import { openAIChat } from "#server/llm/protocol/openai-chat.ts"
import { openAIOptions } from "#server/llm/protocol/openai-options.ts"
import { type Protocol } from "#server/llm/protocol/protocol.ts"

export const openAIOwnChat: Protocol = {
  ...openAIChat,

  body(request) {
    const { options, shared } = openAIOptions(request)
    return {
      ...openAIChat.body({
        ...request,
        system: plain(request.system),
        messages: request.messages.map((message) => ({ ...message, content: plain<Part>(message.content) }) as Message),
        providerOptions: {}
      }),
      ...shared,
      max_tokens: undefined,
      max_completion_tokens: request.generation.maxTokens,
      reasoning_effort: options["reasoningEffort"],
      verbosity: options["textVerbosity"]
    }
  }
}

type Part = Message["content"][number]

/** Without thoughts, and without marks for a cache that needs none. */
const plain = <P extends Part>(parts: ReadonlyArray<P>): ReadonlyArray<P> =>
  parts.filter(({ type }) => type !== "reasoning").map(({ cache: _, ...part }) => part as P)
