// Gemini, as Google serves it to holders of an API key.

import { accessOf, type FacadeSettings } from "#server/llm/facade/settings.ts"
import { type Model } from "#server/llm/model.ts"
import { googleGemini } from "#server/llm/protocol/google-gemini.ts"
import { header } from "#server/llm/transport/auth.ts"

export const google = (
  id: string,
  { baseURL = "https://generativelanguage.googleapis.com/v1beta", ...settings }: FacadeSettings
): Model => ({
  id,
  provider: "google",
  baseURL,
  protocol: googleGemini,
  toolSchema: "gemini",
  ...accessOf(settings, (key) => header("x-goog-api-key", key))
})
