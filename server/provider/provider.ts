// Which models there are, and the way to talk to them.

import type { LanguageModelV4 } from "@ai-sdk/provider"
import { Context, Effect } from "effect"
import { type ModelRef } from "#common/message.ts"
import { type ProviderInfo, type ProviderModel } from "#common/provider.ts"
import {
  type InitError,
  type ModelNotFoundError,
  type NoModelsError,
  type NoProvidersError
} from "#server/provider/error.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Provider extends Context.Service<
  Provider,
  {
    /** The providers that can be used, by identifier. */
    readonly list: () => Effect.Effect<Readonly<Record<string, ProviderInfo>>>
    /** Every provider of the catalogue feed, used or not. */
    readonly catalog: () => Effect.Effect<Readonly<Record<string, ProviderInfo>>>
    readonly getProvider: (providerID: string) => Effect.Effect<ProviderInfo | undefined>
    readonly getModel: (providerID: string, modelID: string) => Effect.Effect<ProviderModel, ModelNotFoundError>
    readonly getLanguage: (model: ProviderModel) => Effect.Effect<LanguageModelV4, ModelNotFoundError | InitError>
    readonly getSmallModel: (providerID: string) => Effect.Effect<ProviderModel | undefined>
    readonly defaultModel: () => Effect.Effect<ModelRef, NoProvidersError | NoModelsError>
  }
>()("@kestrune/Provider") {
  static readonly node = LayerNode.unbound(Provider)
}
