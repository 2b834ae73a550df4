import type { SharedV4ProviderOptions } from "@ai-sdk/provider"
import type { ModelMessage } from "ai"
import type { ProviderModel } from "#common/provider.ts"
import type { GenerationOptions, ToolDefinition } from "#server/llm/request.ts"

/** All that is asked of a model, whichever client makes the call. Everything fits the model already. */
export interface ModelCall {
  readonly model: ProviderModel
  /** Those of the system stand first. */
  readonly messages: readonly ModelMessage[]
  readonly tools: readonly ToolDefinition[]
  readonly toolChoice?: "required"
  readonly generation: Pick<GenerationOptions, "maxTokens" | "temperature" | "topP" | "topK">
  readonly providerOptions: SharedV4ProviderOptions
  /** Beside those of the provider and the model. */
  readonly headers: Readonly<Record<string, string>>
  /** The provider can keep the beginning of the conversation in its cache. */
  readonly isCached: boolean
}
