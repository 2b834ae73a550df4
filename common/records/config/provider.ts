// Configuration of providers and their models.

import { Schema } from "effect"
import { openStruct, optional, positiveInt, text, textMap, texts } from "#common/records/config/value.ts"
import { JsonRecord } from "#common/records/json-schema.ts"

const prices = {
  input: Schema.Finite,
  output: Schema.Finite,
  cache_read: optional(Schema.Finite),
  cache_write: optional(Schema.Finite)
}
const modalities = optional(Schema.Array(Schema.Literals(["text", "audio", "image", "video", "pdf"])))

const ProviderModelConfig = Schema.Struct({
  id: optional(text),
  name: optional(text),
  family: optional(text),
  release_date: optional(text),
  attachment: optional(Schema.Boolean),
  reasoning: optional(Schema.Boolean),
  temperature: optional(Schema.Boolean),
  tool_call: optional(Schema.Boolean),
  /** The name of the field with the model's thinking. */
  interleaved: optional(Schema.Union([Schema.Boolean, text, Schema.Struct({ field: text })])),
  /** Prices per million tokens. */
  cost: optional(Schema.Struct({ ...prices, context_over_200k: optional(Schema.Struct(prices)) })),
  limit: optional(Schema.Struct({ context: Schema.Finite, input: optional(Schema.Finite), output: Schema.Finite })),
  modalities: optional(Schema.Struct({ input: modalities, output: modalities })),
  experimental: optional(Schema.Boolean),
  status: optional(Schema.Literals(["alpha", "beta", "deprecated", "active"])),
  provider: optional(
    Schema.Struct({
      npm: optional(text),
      api: optional(text),
      endpoint: optional(
        Schema.Literals(["chat", "responses"]),
        "Which of OpenAI's two protocols the model is called in"
      )
    })
  ),
  options: optional(JsonRecord),
  headers: optional(textMap),
  variants: optional(
    Schema.Record(text, openStruct({ disabled: optional(Schema.Boolean, "Disable this variant for the model") })),
    "Variant-specific configuration"
  )
})

const timeoutField = (description: string) =>
  optional(Schema.Union([positiveInt, Schema.Literal(false)]), `${description} Set to false to disable timeout.`)

export const ProviderConfig = Schema.Struct({
  api: optional(text),
  name: optional(text),
  env: optional(texts),
  id: optional(text),
  npm: optional(text),
  whitelist: optional(texts),
  blacklist: optional(texts),
  options: optional(
    openStruct({
      apiKey: optional(text),
      baseURL: optional(text),
      enterpriseUrl: optional(text, "GitHub Enterprise URL for copilot authentication"),
      setCacheKey: optional(Schema.Boolean, "Enable promptCacheKey for this provider (default false)"),
      timeout: timeoutField("Timeout in milliseconds for full requests to this provider."),
      headerTimeout: timeoutField("Timeout in milliseconds to wait for response headers (default: 300000)."),
      chunkTimeout: timeoutField(
        "Timeout in milliseconds between streamed SSE chunks for this provider (default: 300000). If no chunk arrives within this window, the request is aborted."
      )
    })
  ),
  models: optional(Schema.Record(text, ProviderModelConfig))
}).annotate({ identifier: "ProviderConfig" })
