// A model call through our own client, which starts sooner and works less than the toolkit, but knows fewer providers.

import { Stream } from "effect"
import { type JsonRecord } from "#common/json.ts"
import { type ProviderInfo, type ProviderModel } from "#common/provider.ts"
import { asCallError } from "#server/llm/call-error.ts"
import { type LLMClient } from "#server/llm/client.ts"
import { type LLMEvent } from "#server/llm/event.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import { google } from "#server/llm/facade/google.ts"
import { openAICompatible } from "#server/llm/facade/openai-compatible.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import { type LLMRequest, type Model } from "#server/llm/model.ts"
import { Fetch } from "#server/llm/transport/transport.ts"
import { limitedFetch } from "#server/provider/http.ts"
import { accessTo } from "#server/provider/language-model.ts"
import { type ModelCall } from "#server/provider/model-call.ts"
import { nativeMessage } from "#server/provider/native-message.ts"
import { Package } from "#server/provider/package.ts"

interface Access {
  readonly provider: string
  readonly baseURL?: string
  readonly apiKey?: string
  readonly headers: Readonly<Record<string, string>>
}

const facades: Partial<Record<string, (id: string, access: Access) => Model>> = {
  [Package.compatible]: (id, access) => openAICompatible(id, { baseURL: "", ...access }),
  "@ai-sdk/anthropic": anthropic,
  "@ai-sdk/google": google,
  "@ai-sdk/openai": openAI.responses
}

/** The settings of a provider that mean something here. Others are known to its package in the toolkit only. */
const knownOptions = "apiKey baseURL headers includeUsage setCacheKey timeout headerTimeout chunkTimeout".split(" ")

export type NativeSupport =
  | { readonly type: "supported"; readonly model: Model }
  | { readonly type: "unsupported"; readonly reason: string }

/** Whether our client knows the way to a model. */
export const nativeSupport = (
  provider: ProviderInfo,
  model: ProviderModel,
  environment: NodeJS.ProcessEnv
): NativeSupport => {
  const { api, providerID } = model
  const unsupported = (reason: string) => ({ type: "unsupported" as const, reason })
  const facade = facades[api.npm]
  if (facade === undefined) return unsupported(`no protocol for the package ${api.npm}`)
  const strange = Object.keys(provider.options).find((name) => !knownOptions.includes(name))
  if (strange !== undefined) return unsupported(`the option "${strange}" is for the package ${api.npm}`)
  const access = accessTo(provider, model, environment)
  // The packages look for a key in places of their own, and know how to say that there is none.
  if (api.npm !== Package.compatible && access.apiKey === undefined) return unsupported("API key is not configured")
  return { type: "supported", model: facade(api.id, { provider: providerID, ...access }) }
}

/** Ending the stream closes the connection. */
export const nativeAnswer = (
  client: LLMClient["Service"],
  model: Model,
  { options }: ProviderInfo,
  call: ModelCall
): Stream.Stream<LLMEvent, unknown> =>
  client
    .stream(requestOf(model, options, call))
    .pipe(Stream.mapError(asCallError), Stream.provideService(Fetch, limitedFetch(options)))

const requestOf = (model: Model, options: JsonRecord, call: ModelCall): LLMRequest => ({
  model,
  system: call.messages.flatMap((message) =>
    message.role === "system" ? [{ type: "text", text: message.content }] : []
  ),
  messages: call.messages.flatMap((message) => (message.role === "system" ? [] : [nativeMessage(message)])),
  tools: call.tools,
  ...(call.toolChoice !== undefined && { toolChoice: call.toolChoice }),
  generation: call.generation,
  providerOptions: {
    ...call.providerOptions,
    ...(options["includeUsage"] === false && { openaiCompatible: { includeUsage: false } })
  },
  ...(call.isCached && { cache: "auto" })
})
