// Claude, and whatever else speaks Messages.

import { accessOf, type FacadeSettings } from "#server/llm/facade/settings.ts"
import { type Model } from "#server/llm/model.ts"
import { anthropicMessages } from "#server/llm/protocol/anthropic-messages.ts"
import { header } from "#server/llm/transport/auth.ts"

interface Settings extends FacadeSettings {
  readonly provider?: string
}

export const anthropic = (
  id: string,
  { provider = "anthropic", baseURL = "https://api.anthropic.com/v1", ...settings }: Settings
): Model => ({
  id,
  provider,
  baseURL,
  protocol: anthropicMessages,
  ...accessOf(settings, (key) => header("x-api-key", key))
})
