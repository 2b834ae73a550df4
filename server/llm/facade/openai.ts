// OpenAI, in each of the ways in which it can be asked.

import { accessOf, type FacadeSettings } from "#server/llm/facade/settings.ts"
import { type Model } from "#server/llm/model.ts"
import { openAIOwnChat } from "#server/llm/protocol/openai-own-chat.ts"
import { openAIResponses, openAIResponsesWebSocket } from "#server/llm/protocol/openai-responses.ts"
import { type Protocol } from "#server/llm/protocol/protocol.ts"
import { bearer } from "#server/llm/transport/auth.ts"

interface Settings extends FacadeSettings {
  readonly provider?: string
}

const over =
  (protocol: Protocol) =>
  (id: string, { provider = "openai", baseURL = "https://api.openai.com/v1", ...settings }: Settings): Model => ({
    id,
    provider,
    baseURL,
    protocol,
    ...accessOf(settings, bearer)
  })

export const openAI = {
  responses: over(openAIResponses),
  responsesWebSocket: over(openAIResponsesWebSocket),
  chat: over(openAIOwnChat)
}
