// Gemini through Google's API with an API key. For Vertex AI, pass a `baseURL`, and an access token as `auth`.

import { createFacade, type FacadeSettings, patchOf } from "#server/llm/facade/settings.ts"
import { googleGemini } from "#server/llm/protocol/google-gemini.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

const geminiRoute = Route.make({
  id: "gemini",
  protocol: googleGemini,
  endpoint: { baseURL: "https://generativelanguage.googleapis.com/v1beta" },
  framing: serverSentEvents
})

export const google = createFacade("google", (settings: FacadeSettings) => {
  const route = geminiRoute.with(patchOf(settings, (key) => Auth.header("x-goog-api-key", key)))
  return { model: (id: string) => route.model({ id, compatibility: { toolSchema: "gemini" } }) }
})
