// The common parts of the chat model and the responses model.

import type { LanguageModelV4, LanguageModelV4StreamPart, SharedV4ProviderMetadata } from "@ai-sdk/provider"
import { copilotTotalNanoAiu } from "#server/provider/usage.ts"

export interface Endpoint {
  readonly url: (request: { readonly path: string }) => string
  readonly fetch: typeof fetch
}

export type Calls = Pick<LanguageModelV4, "doGenerate" | "doStream">

/**
 * Adds the billed amount from the server's raw events. These are passed on only to callers that have asked for them.
 */
export const languageModel = (provider: string, modelId: string, calls: Calls): LanguageModelV4 => ({
  specificationVersion: "v4",
  provider,
  modelId,
  supportedUrls: { "image/*": [/^https?:\/\//] },

  async doGenerate(options) {
    const result = await calls.doGenerate(options)
    return withBilledTokens(result, copilotTotalNanoAiu(result.response?.body))
  },

  async doStream(options) {
    const result = await calls.doStream({ ...options, includeRawChunks: true })
    let total: number | undefined
    const billing = new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
      transform(part, output) {
        if (part.type === "raw") total = copilotTotalNanoAiu(part.rawValue) ?? total
        if (part.type === "finish") output.enqueue(withBilledTokens(part, total))
        else if (part.type !== "raw" || options.includeRawChunks === true) output.enqueue(part)
      }
    })
    return { ...result, stream: result.stream.pipeThrough(billing) }
  }
})

const withBilledTokens = <T extends HasMetadata>(end: T, totalNanoAiu: number | undefined) =>
  totalNanoAiu === undefined ? end : withMetadata(end, { totalNanoAiu })

interface HasMetadata {
  readonly providerMetadata?: SharedV4ProviderMetadata
}

/** Both models read their options and store their metadata under "copilot". */
export const withMetadata = <T extends HasMetadata>(part: T, members: SharedV4ProviderMetadata[string]): T => ({
  ...part,
  providerMetadata: { ...part.providerMetadata, copilot: { ...part.providerMetadata?.["copilot"], ...members } }
})
