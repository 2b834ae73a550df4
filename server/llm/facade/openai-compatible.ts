// Every server that speaks Chat Completions.

import { accessOf, type FacadeSettings } from "#server/llm/facade/settings.ts"
import { type Model } from "#server/llm/model.ts"
import { openAIChat } from "#server/llm/protocol/openai-chat.ts"
import { bearer } from "#server/llm/transport/auth.ts"

interface Settings extends FacadeSettings {
  readonly baseURL: string
  readonly provider: string
}

export const openAICompatible = (id: string, { provider, baseURL, ...settings }: Settings): Model => ({
  id,
  provider,
  baseURL,
  protocol: openAIChat,
  ...accessOf(settings, bearer)
})
