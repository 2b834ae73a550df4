// Any server with an OpenAI-compatible Chat Completions API.

import { facade, type FacadeSettings, patchOf } from "#server/llm/facade/settings.ts"
import { openAIChat } from "#server/llm/protocol/openai-chat.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

export const compatibleChatRoute = Route.make({
  id: "openai-compatible-chat",
  protocol: openAIChat,
  endpoint: {},
  framing: serverSentEvents
})

export const openAICompatible = facade("openai-compatible", (settings: FacadeSettings) => {
  const route = compatibleChatRoute.with(patchOf(settings, Auth.bearer))
  return { model: (id: string) => route.model({ id }) }
})
