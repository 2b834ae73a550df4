// Chat Completions for OpenAI's own API, which refuses the fields that other servers have added.

import type { ContentPart, Message } from "#server/llm/message.ts"
import { openAIChat } from "#server/llm/protocol/openai-chat.ts"
import { openAIOptions } from "#server/llm/protocol/openai-options.ts"
import type { Protocol } from "#server/llm/protocol/protocol.ts"

const { breakpointCap: _, ...chatWithoutMarks } = openAIChat

export const openAIOwnChat: Protocol = {
  ...chatWithoutMarks,

  body(request) {
    const { options, shared } = openAIOptions(request)
    return {
      ...openAIChat.body({
        ...request,
        system: withoutReasoningAndMarks(request.system),
        messages: request.messages.map(
          (message) => ({ ...message, content: withoutReasoningAndMarks<ContentPart>(message.content) }) as Message
        ),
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

/** Removes reasoning parts and cache marks: OpenAI caches without marks. */
const withoutReasoningAndMarks = <P extends ContentPart>(parts: readonly P[]): readonly P[] =>
  parts.filter(({ type }) => type !== "reasoning").map(({ cache: _, ...part }) => part as P)
