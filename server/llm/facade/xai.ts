// Grok, which supports both of OpenAI's protocols.

import { compatibleChatRoute } from "#server/llm/facade/openai-compatible.ts"
import { createFacade, type FacadeSettings, patchOf } from "#server/llm/facade/settings.ts"
import type { ModelRoute } from "#server/llm/model.ts"
import { openAIResponses } from "#server/llm/protocol/openai-responses.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { serverSentEvents as framing } from "#server/llm/transport/server-sent-events.ts"

const endpoint = { baseURL: "https://api.x.ai/v1" }
const responsesRoute = Route.make({ id: "xai-responses", protocol: openAIResponses, endpoint, framing })
const chatRoute = compatibleChatRoute.with({ id: "xai-chat", endpoint })

/** May be used by callers that name their provider in code. Conversations use the provider's package. */
export const xAI = createFacade("xai", (settings: FacadeSettings) => {
  const modelsOn = (route: ModelRoute) => (id: string) => route.with(patchOf(settings, Auth.bearer)).model({ id })
  return { model: modelsOn(responsesRoute), responses: modelsOn(responsesRoute), chat: modelsOn(chatRoute) }
})
