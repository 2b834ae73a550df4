// The Responses protocol for models of any server. The toolkit's model handles the protocol, but it knows only OpenAI's
// own models, so the features of a model are determined here, by its id.

import { OpenAIResponsesLanguageModel } from "@ai-sdk/openai/internal"
import type {
  LanguageModelV4CallOptions,
  LanguageModelV4Message,
  LanguageModelV4StreamPart,
  SharedV4ProviderOptions,
  SharedV4Warning
} from "@ai-sdk/provider"
import type { Calls, Endpoint } from "#server/provider/compatible/endpoint.ts"

/**
 * Both methods take the same path: `prepare` moves the options to the toolkit's key and picks out
 * the service tier, the toolkit's model makes the call, and `toCopilotKeys` moves the metadata
 * back.
 */
export const responsesModel = (id: string, endpoint: Endpoint): Calls => ({
  async doGenerate(options) {
    const { model, call, warnings } = prepare(id, endpoint, options)
    const result = await model.doGenerate(call)
    // Metadata is found both on the result and on its single parts, so both are converted.
    // `content` and `warnings` must follow the spread to replace the toolkit's values.
    return {
      ...toCopilotKeys(result),
      content: result.content.map(toCopilotKeys),
      warnings: [...result.warnings, ...warnings]
    }
  },

  async doStream(options) {
    const { model, call, warnings } = prepare(id, endpoint, options)
    const result = await model.doStream(call)
    // In a stream, the warnings travel in the "stream-start" part, so ours are added there. Parts
    // without metadata pass unchanged.
    const keyConversion = new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
      transform: (part, output) =>
        output.enqueue(
          part.type === "stream-start" ? { ...part, warnings: [...part.warnings, ...warnings] } : toCopilotKeys(part)
        )
    })
    return { ...result, stream: result.stream.pipeThrough(keyConversion) }
  }
})

function getResponsesModelConfig(id: string) {
  // The lookahead excludes the chat variants: "gpt-5.9-new" is a reasoning model,
  // "gpt-5-chat-latest" isn't.
  const isReasoningModel = /^(o|gpt-5(?!-chat)|codex-|computer-use)/.test(id)
  return {
    isReasoningModel,
    systemMessageMode: /^o1-(mini|preview)/.test(id) ? "remove" : isReasoningModel ? "developer" : "system",
    requiredAutoTruncation: false,
    supportsFlexProcessing: /^(o3|o4-mini|gpt-5(?!-chat))/.test(id),
    supportsPriorityProcessing: /^(gpt-4|o3|o4-mini|gpt-5(?!-nano|-chat))/.test(id)
  }
}

function prepare(id: string, endpoint: Endpoint, options: LanguageModelV4CallOptions) {
  const traits = getResponsesModelConfig(id)
  // The tier is kept out of the options given to the toolkit, and reaches the body through
  // `withTier` instead.
  const { serviceTier, ...otherOptions } = options.providerOptions?.["copilot"] ?? {}
  // Only "flex" and "priority" are checked; any other tier is passed on. "gpt-5-nano" is granted
  // "flex" but refused "priority".
  const isRefused =
    (serviceTier === "flex" && !traits.supportsFlexProcessing) ||
    (serviceTier === "priority" && !traits.supportsPriorityProcessing)
  // A refused tier doesn't fail the call. The request goes out without it, and the caller gets
  // this warning.
  const warnings: readonly SharedV4Warning[] = isRefused
    ? [{ type: "unsupported", feature: "serviceTier", details: `${id} has no ${serviceTier} processing` }]
    : []
  // Options before `otherOptions` are defaults that the caller can override, such as the null
  // summary. The two after it come from the model's id and can't be overridden.
  const settings = {
    // If this is undefined, the toolkit requests a summary.
    reasoningSummary: null,
    ...(traits.requiredAutoTruncation && { truncation: "auto" }),
    ...otherOptions,
    forceReasoning: traits.isReasoningModel,
    systemMessageMode: traits.systemMessageMode
  }
  const fetch = serviceTier === undefined || isRefused ? endpoint.fetch : withTier(endpoint.fetch, serviceTier)
  return {
    model: new OpenAIResponsesLanguageModel(id, { ...endpoint, fetch, provider: "openai.responses" }),
    call: { ...options, prompt: options.prompt.map(toOpenAIKeys), providerOptions: { openai: settings } },
    warnings
  }
}

/** Adds the service tier to the body, because the toolkit allows it only for models on its own list. */
const withTier =
  (send: typeof fetch, tier: unknown): typeof fetch =>
  (url, init) =>
    send(url, { ...init, body: JSON.stringify({ ...JSON.parse(`${init?.body}`), service_tier: tier }) })

/** The toolkit's model reads and stores under "openai" what we keep under "copilot". */
function toOpenAIKeys({ content, ...message }: LanguageModelV4Message) {
  // The new `providerOptions` holds the "openai" key alone, so options under other names are not
  // passed on. Items without our key are returned as they are.
  const withOpenAIKey = <T extends { readonly providerOptions?: SharedV4ProviderOptions }>(item: T): T => {
    const openai = item.providerOptions?.["copilot"]
    return openai === undefined ? item : { ...item, providerOptions: { openai } }
  }
  // Options can be on the message as well as on its parts, so both are converted. The content of a
  // system message is a string and has no parts.
  return {
    ...withOpenAIKey(message),
    content: typeof content === "string" ? content : content.map(withOpenAIKey)
  } as LanguageModelV4Message
}

/**
 * The reverse of `toOpenAIKeys`, for results. Other members of `providerMetadata` are dropped, and
 * an item without "openai" metadata is returned itself, not as a copy.
 */
function toCopilotKeys<T extends object>(item: T): T {
  const copilot = (item as { readonly providerMetadata?: SharedV4ProviderOptions }).providerMetadata?.["openai"]
  return copilot === undefined ? item : { ...item, providerMetadata: { copilot } }
}
