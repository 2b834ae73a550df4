// OpenAI's models, served by Azure.

import { accessOf, type FacadeSettings } from "#server/llm/facade/settings.ts"
import { type Model } from "#server/llm/model.ts"
import { openAIOwnChat } from "#server/llm/protocol/openai-own-chat.ts"
import { openAIResponses } from "#server/llm/protocol/openai-responses.ts"
import { type Protocol } from "#server/llm/protocol/protocol.ts"
import { header } from "#server/llm/transport/auth.ts"

interface Settings extends FacadeSettings {
  /** Names the customer's own server, where there is no `baseURL`. */
  readonly resourceName?: string
  readonly apiVersion?: string
}

const over =
  (protocol: Protocol) =>
  (id: string, { resourceName, apiVersion, baseURL, ...settings }: Settings): Model => {
    const { defaults, ...access } = accessOf(settings, (key) => header("api-key", key))
    const query = apiVersion !== undefined && { query: { "api-version": apiVersion } }
    return {
      id,
      provider: "azure",
      baseURL: baseURL ?? `https://${resourceName}.openai.azure.com/openai/v1`,
      protocol,
      ...access,
      defaults: { http: { ...defaults?.http, ...query } }
    }
  }

export const azure = { responses: over(openAIResponses), chat: over(openAIOwnChat) }
