// The operations on providers, models and sign-ins for a location's plugins.

import { Context, type Effect, type Scope } from "effect"
import type { ModelRef } from "#common/records/message.ts"
import type {
  Connection,
  CredentialValue,
  IntegrationInputs,
  IntegrationMethod,
  IntegrationRef,
  ModelV2,
  OAuthCredential,
  OAuthMethod,
  ProviderV2
} from "#common/records/v2/provider.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import type { Editable } from "#server/runtime/registry/records.ts"
import type { Registration, Registry } from "#server/runtime/registry/state.ts"

interface ProviderEntry {
  readonly provider: ProviderV2
  readonly models: ReadonlyMap<string, ModelV2>
}

/** `update` creates missing records. */
export interface CatalogDraft {
  readonly provider: {
    readonly list: () => readonly ProviderEntry[]
    readonly get: (id: string) => ProviderEntry | undefined
    readonly update: (id: string, change: (provider: Editable<ProviderV2>) => void) => void
    readonly remove: (id: string) => void
  }
  readonly model: {
    readonly get: (providerID: string, modelID: string) => ModelV2 | undefined
    readonly update: (providerID: string, modelID: string, change: (model: Editable<ModelV2>) => void) => void
    readonly remove: (providerID: string, modelID: string) => void
    readonly default: {
      readonly get: () => ModelRef | undefined
      readonly set: (providerID: string, modelID: string) => void
    }
  }
}

export interface IntegrationEntry {
  readonly ref: IntegrationRef
  readonly methods: readonly IntegrationMethod[]
}

/** The user signs in at `url`, and the callback returns the credential. */
export type Authorization = { readonly url: string; readonly instructions: string } & (
  | { readonly mode: "auto"; readonly callback: () => Effect.Effect<OAuthCredential, unknown, Scope.Scope> }
  | { readonly mode: "code"; readonly callback: (code: string) => Effect.Effect<OAuthCredential, unknown, Scope.Scope> }
)

export interface OAuthImplementation {
  /** The scope closes with the sign-in attempt. */
  readonly authorize: (inputs: IntegrationInputs) => Effect.Effect<Authorization, unknown, Scope.Scope>
  readonly refresh?: (value: OAuthCredential) => Effect.Effect<OAuthCredential, unknown>
  readonly label?: (value: OAuthCredential) => string
}

export type MethodDeclaration = { readonly integrationID: string } & (
  | { readonly method: Exclude<IntegrationMethod, OAuthMethod> }
  | ({ readonly method: OAuthMethod } & OAuthImplementation)
)

export interface IntegrationDraft {
  readonly list: () => readonly IntegrationEntry[]
  readonly get: (id: string) => IntegrationEntry | undefined
  readonly update: (id: string, change: (ref: Editable<IntegrationRef>) => void) => void
  readonly remove: (id: string) => void
  readonly method: {
    readonly list: (id: string) => readonly IntegrationMethod[]
    /** Replaces the method of the same type. Of the type OAuth, there can be one for each method id. */
    readonly update: (declaration: MethodDeclaration) => void
    readonly remove: (id: string, method: IntegrationMethod) => void
  }
}

export interface ToolkitSDK {
  readonly languageModel: (id: string) => unknown
}

/** `options` are the settings of the provider package. `sdk` is the result of an earlier hook. */
export interface SDKEvent {
  readonly model: ModelV2
  readonly package: string
  readonly options: Record<string, unknown>
  sdk?: ToolkitSDK
}

export interface LanguageEvent {
  readonly model: ModelV2
  readonly sdk: ToolkitSDK
  readonly options: Record<string, unknown>
  language?: unknown
}

/** Changes the event in place. */
export type ToolkitHook<Event> = (event: Event) => Effect.Effect<unknown, unknown> | void

/** The part of the plugin host that concerns providers. */
export interface ProviderHost {
  readonly catalog: Registry<CatalogDraft>
  readonly integration: Registry<IntegrationDraft> & {
    readonly connection: {
      readonly active: (integrationID: string) => Effect.Effect<Connection | undefined>
      /** Returns the credential and renews an expiring token. Returns undefined if the connection no longer exists. */
      readonly resolve: (connection: Connection) => Effect.Effect<CredentialValue | undefined, unknown>
    }
  }
  readonly aisdk: {
    readonly sdk: (hook: ToolkitHook<SDKEvent>) => Effect.Effect<Registration, never, Scope.Scope>
    readonly language: (hook: ToolkitHook<LanguageEvent>) => Effect.Effect<Registration, never, Scope.Scope>
  }
}

/** An internal plugin that only uses this part of the host. */
export interface ProviderPlugin {
  readonly id: string
  readonly effect: (host: ProviderHost) => Effect.Effect<void, unknown, Scope.Scope>
}

/** The provider operations, which `provider/` implements, since this folder can't import it. */
export class CatalogPlugins extends Context.Service<
  CatalogPlugins,
  ProviderHost & { readonly plugins: readonly ProviderPlugin[] }
>()("@kestrune/v2/CatalogPlugins") {
  static readonly node = LayerNode.unbound(CatalogPlugins, "location")
}
