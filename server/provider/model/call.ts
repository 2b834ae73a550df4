import type { SharedV4ProviderOptions } from "@ai-sdk/provider"
import type { ModelMessage } from "ai"
import type { ProviderModel } from "#common/records/provider.ts"
import type { GenerationOptions, ToolDefinition } from "#server/llm/request.ts"

/** A model call, independent of the client that sends it. All values are already adapted to the model. */
export interface ModelCall {
  readonly model: ProviderModel
  /** System messages come first. */
  readonly messages: readonly ModelMessage[]
  readonly tools: readonly ToolDefinition[]
  readonly toolChoice?: "required"
  readonly generation: Pick<GenerationOptions, "maxTokens" | "temperature" | "topP" | "topK">
  readonly providerOptions: SharedV4ProviderOptions
  /** In addition to the headers of the provider and the model. */
  readonly headers: Readonly<Record<string, string>>
  /** Whether to mark the conversation for the provider's cache. */
  readonly isCached: boolean
}
