// OpenRouter: models of many vendors through Chat Completions with a few extra fields.

import { isRecord } from "#common/json.ts"
import { createFacade, type FacadeSettings, patchOf } from "#server/llm/facade/settings.ts"
import { openAIChat } from "#server/llm/protocol/openai-chat.ts"
import type { Protocol } from "#server/llm/protocol/protocol.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

const protocol: Protocol = {
  ...openAIChat,
  body(request) {
    const { usage, reasoning, promptCacheKey } = request.providerOptions["openrouter"] ?? {}
    return {
      ...openAIChat.body({ ...request, providerOptions: {} }),
      ...(usage === true && { usage: { include: true } }),
      ...(isRecord(usage) && { usage }),
      ...(isRecord(reasoning) && { reasoning }),
      ...(typeof promptCacheKey === "string" && { prompt_cache_key: promptCacheKey })
    }
  }
}

const chatRoute = Route.make({
  id: "openrouter-chat",
  protocol,
  endpoint: { baseURL: "https://openrouter.ai/api/v1" },
  framing: serverSentEvents
})

export const openRouter = createFacade("openrouter", (settings: FacadeSettings) => {
  const route = chatRoute.with(patchOf(settings, Auth.bearer))
  return { model: (id: string) => route.model({ id }) }
})
