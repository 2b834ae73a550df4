// OpenAI's models on Azure.

import { modelsOn } from "#server/llm/facade/openai.ts"
import { createFacade, type FacadeSettings, patchOf } from "#server/llm/facade/settings.ts"
import { openAIOwnChat } from "#server/llm/protocol/openai-own-chat.ts"
import { openAIResponses } from "#server/llm/protocol/openai-responses.ts"
import type { StringRecord } from "#server/llm/request.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { serverSentEvents as framing } from "#server/llm/transport/server-sent-events.ts"

interface Settings extends FacadeSettings {
  /** The name of the customer's Azure resource. Determines the host unless there is a `baseURL`. */
  readonly resourceName?: string | undefined
  readonly apiVersion?: string | undefined
  readonly queryParams?: StringRecord | undefined
  /** Uses Chat Completions in place of the Responses API. */
  readonly useCompletionUrls?: boolean | undefined
}

export const azure = createFacade("azure", (options: Settings) => {
  const { resourceName, apiVersion, queryParams, useCompletionUrls, ...settings } = options
  const endpoint = {
    ...(resourceName && { baseURL: `https://${resourceName}.openai.azure.com/openai/v1` }),
    query: { ...(apiVersion && { "api-version": apiVersion }), ...queryParams }
  }
  const patch = patchOf(settings, (key) => Auth.header("api-key", key))
  const responses = modelsOn(Route.make({ id: "azure-responses", protocol: openAIResponses, endpoint, framing }), patch)
  const chat = modelsOn(Route.make({ id: "azure-chat", protocol: openAIOwnChat, endpoint, framing }), patch)
  return { model: useCompletionUrls === true ? chat : responses, responses, chat }
})
