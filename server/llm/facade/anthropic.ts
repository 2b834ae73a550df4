// Claude, and other models that are served through the Messages API.

import { createFacade, type FacadeSettings, patchOf } from "#server/llm/facade/settings.ts"
import { anthropicMessages } from "#server/llm/protocol/anthropic-messages.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

const messagesRoute = Route.make({
  id: "anthropic-messages",
  protocol: anthropicMessages,
  endpoint: { baseURL: "https://api.anthropic.com/v1" },
  headers: { "anthropic-version": "2023-06-01" },
  framing: serverSentEvents
})

export const anthropic = createFacade("anthropic", (settings: FacadeSettings) => {
  const route = messagesRoute.with(patchOf(settings, (key) => Auth.header("x-api-key", key)))
  return { model: (id: string) => route.model({ id }) }
})
