// Converts the options of provider packages to an address, headers and fields of the request body.

import { Predicate, Record, Struct } from "effect"
import { isRecord, type JsonRecord, optionalText, withoutAbsent } from "#common/json.ts"

interface Lowerer {
  readonly provider: (options: JsonRecord) => {
    readonly url?: string | undefined
    readonly headers?: Readonly<Record<string, string>> | undefined
    readonly body?: JsonRecord | undefined
    readonly settings?: JsonRecord
  }
  /** Converts the options of a model or a variant. */
  readonly request: (options: JsonRecord) => JsonRecord
}

export const lowererOf = (npm = "") => lowerers.get(npm) ?? unchangedOptions

const asRecord = (value: unknown) => (isRecord(value) ? value : undefined)
const toBearer = (key: unknown) => (typeof key === "string" ? `Bearer ${key}` : undefined)

/** Options that become a header, with the header's name and optionally a function that formats the value. */
type HeaderOptions = Readonly<Record<string, readonly [header: string, format?: typeof toBearer]>>

/** All other options stay settings of the package. */
const makeOptionSplitter =
  (asHeaders: HeaderOptions, hasAddress = true): Lowerer["provider"] =>
  ({ headers, body, ...options }) => {
    const optionHeaders = Object.entries(asHeaders).map(([option, [header, format = optionalText]]) => [
      header,
      format(options[option])
    ])
    const allHeaders = Record.filter({ ...Object.fromEntries(optionHeaders), ...asRecord(headers) }, Predicate.isString)
    return {
      url: hasAddress ? optionalText(options["baseURL"]) : undefined,
      headers: Record.isEmptyRecord(allHeaders) ? undefined : allHeaders,
      body: asRecord(body),
      settings: Struct.omit(options, [...Object.keys(asHeaders), ...(hasAddress ? ["baseURL"] : [])])
    }
  }

const unchangedOptions: Lowerer = {
  provider: (options) => ({ body: { ...options } }),
  request: (options) => ({ ...options })
}

const openai: Lowerer = {
  provider: makeOptionSplitter({
    apiKey: ["Authorization", toBearer],
    organization: ["OpenAI-Organization"],
    project: ["OpenAI-Project"]
  }),
  request: ({ reasoningEffort: effort, reasoningSummary: summary, textVerbosity: verbosity, ...options }) =>
    addUnderKey(addUnderKey(snakeCase(options), "reasoning", { effort, summary }), "text", { verbosity })
}

const anthropic: Lowerer = {
  provider: makeOptionSplitter({ apiKey: ["x-api-key"], authToken: ["Authorization", toBearer] }),
  request: ({ effort, taskBudget, ...options }) =>
    addUnderKey(snakeCase(options), "output_config", snakeCase({ effort, taskBudget }))
}

const google: Lowerer = {
  provider: makeOptionSplitter({ apiKey: ["x-goog-api-key"] }),
  request: ({ thinkingConfig, responseModalities, mediaResolution, imageConfig, ...options }) =>
    addUnderKey(options, "generationConfig", { thinkingConfig, responseModalities, mediaResolution, imageConfig })
}

const azure: Lowerer = { provider: makeOptionSplitter({ apiKey: ["api-key"] }), request: openai.request }

const bedrock: Lowerer = {
  provider: makeOptionSplitter({}, false),
  request: (options) => ({ additionalModelRequestFields: { ...options } })
}

const openaiCompatible: Lowerer = {
  provider: makeOptionSplitter({}),
  request: ({ reasoningEffort, ...options }) => ({
    ...options,
    ...withoutAbsent({ reasoning_effort: reasoningEffort })
  })
}

const lowerers = new Map<string, Lowerer>([
  ["@ai-sdk/openai", openai],
  ["@ai-sdk/anthropic", anthropic],
  ["@ai-sdk/google-vertex/anthropic", anthropic],
  ["@ai-sdk/google", google],
  ["@ai-sdk/google-vertex", google],
  ["@ai-sdk/azure", azure],
  ["@ai-sdk/amazon-bedrock", bedrock],
  ["@ai-sdk/openai-compatible", openaiCompatible],
  ["@ai-sdk/cerebras", openaiCompatible],
  ["@ai-sdk/deepinfra", openaiCompatible],
  ["@ai-sdk/groq", openaiCompatible],
  ["@ai-sdk/mistral", openaiCompatible],
  ["@ai-sdk/togetherai", openaiCompatible],
  ["@ai-sdk/xai", openaiCompatible],
  ["@openrouter/ai-sdk-provider", openaiCompatible],
  ["ai-gateway-provider", openaiCompatible],
  ["venice-ai-sdk-provider", openaiCompatible]
])

/** Adds the members that are set to the record under `key`. */
function addUnderKey(body: JsonRecord, key: string, members: JsonRecord): JsonRecord {
  const defined = withoutAbsent(members)
  return Object.keys(defined).length === 0 ? body : { ...body, [key]: { ...asRecord(body[key]), ...defined } }
}

/** Converts all keys to snake case, also in nested records, as in "thinking.budget_tokens". */
export const snakeCase = (options: JsonRecord): JsonRecord =>
  Record.mapEntries(options, (value, key) => [
    key.replace(/(?<=[a-z\d])[A-Z]+/g, (letters) => `_${letters.toLowerCase()}`),
    isRecord(value) ? snakeCase(value) : value
  ])
