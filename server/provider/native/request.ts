// A call in the toolkit's form, made a request of our own client.

import type { ModelMessage } from "ai"
import { withoutAbsent } from "#common/json.ts"
import type { ProviderModel } from "#common/provider.ts"
import { amazonBedrock } from "#server/llm/facade/amazon-bedrock.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import { azure } from "#server/llm/facade/azure.ts"
import { google } from "#server/llm/facade/google.ts"
import { openAICompatible } from "#server/llm/facade/openai-compatible.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import { openRouter } from "#server/llm/facade/openrouter.ts"
import type { Facade, FacadeSettings } from "#server/llm/facade/settings.ts"
import { LLM, type RequestInput } from "#server/llm/llm.ts"
import { SystemPart } from "#server/llm/message.ts"
import type { LLMRequest, Model } from "#server/llm/model.ts"
import type { StringRecord } from "#server/llm/request.ts"
import { nativeMessage } from "#server/provider/native/message.ts"
import { isServedBy, Package } from "#server/provider/package.ts"

type Sampling = Partial<Record<"temperature" | "topP" | "topK" | "maxOutputTokens", number | undefined>>

interface NativeRequestInput extends Sampling, Pick<RequestInput, "tools" | "toolChoice" | "providerOptions"> {
  readonly model: ProviderModel
  readonly apiKey?: string
  readonly baseURL?: string
  /** They hold over the model's. */
  readonly headers?: StringRecord
  /** It stands before the system messages. */
  readonly system?: readonly string[]
  readonly messages: readonly ModelMessage[]
}

/** Throws for content or a package that our client has no words for. */
export function request(input: NativeRequestInput): LLMRequest {
  const { system = [], messages, tools, toolChoice, providerOptions } = input
  const { temperature, topP, topK, maxOutputTokens: maxTokens } = input
  const instructions = messages.filter((message) => message.role === "system").map(({ content }) => content)
  return LLM.request({
    model: nativeModel(input),
    system: [...system, ...instructions].map(SystemPart.make),
    messages: messages.filter((message) => message.role !== "system").map(nativeMessage),
    tools,
    toolChoice,
    generation: withoutAbsent({ temperature, topP, topK, maxTokens }),
    providerOptions
  })
}

const facades = new Map<string, Facade<FacadeSettings, unknown>>([
  [Package.openai.npm, openAI],
  [Package.azure.npm, azure],
  [Package.anthropic.npm, anthropic],
  [Package.google.npm, google],
  [Package.bedrock.npm, amazonBedrock],
  [Package.compatible.npm, openAICompatible],
  [Package.openrouter.npm, openRouter]
])

function nativeModel({ model, apiKey, ...given }: NativeRequestInput): Model {
  const { providerID, api, limit } = model
  const facade = facades.get(api.npm)
  if (facade === undefined) throw new Error(`Native LLM request adapter does not support provider package ${api.npm}`)
  const baseURL = given.baseURL || api.url || undefined
  if (baseURL === undefined && isServedBy(model, "azure", "compatible")) {
    throw new Error(`Native LLM request adapter needs a base URL for provider package ${api.npm}`)
  }
  const settings: FacadeSettings = {
    ...(isServedBy(model, "compatible") && { provider: providerID }),
    apiKey,
    baseURL,
    headers: { ...model.headers, ...given.headers },
    limits: { context: limit.context, ...(limit.output > 0 && { output: limit.output }) }
  }
  if (api.endpoint === "chat" && isServedBy(model, "openai")) return openAI.configure(settings).chat(api.id)
  return facade.configure(settings).model(api.id)
}
