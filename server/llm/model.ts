// A model and the way to it, and a request to it.

import { type JsonRecord } from "#common/json.ts"
import {
  type CachePolicy,
  type CallOptions,
  type Conversation,
  type GenerationOptions,
  type ProviderOptions
} from "#server/llm/request.ts"
import { type Route } from "#server/llm/route.ts"

/** In tokens. */
export interface ModelLimits {
  readonly context?: number
  readonly output?: number
}

/** What a request leaves open. */
export interface ModelDefaults extends CallOptions {
  readonly limits?: ModelLimits | undefined
}

export interface ModelCompatibility {
  /** The dialect of JSON Schema that this family of models takes, where it is not the protocol's. */
  readonly toolSchema?: "gemini" | "moonshot"
}

export interface ModelInput {
  /** As the provider names it. */
  readonly id: string
  readonly provider: string
  readonly route: Route
  readonly defaults?: ModelDefaults | undefined
  readonly compatibility?: ModelCompatibility | undefined
}

/** Made by a route, which the facades choose. */
export class Model {
  readonly id: string
  readonly provider: string
  readonly route: Route
  readonly defaults: ModelDefaults | undefined
  readonly compatibility: ModelCompatibility | undefined

  private constructor({ id, provider, route, defaults, compatibility }: ModelInput) {
    this.id = id
    this.provider = provider
    this.route = route
    this.defaults = defaults
    this.compatibility = compatibility
  }

  static make(input: ModelInput) {
    return new Model(input)
  }

  static input({ id, provider, route, defaults, compatibility }: Model): ModelInput {
    return { id, provider, route, defaults, compatibility }
  }

  /** What the patch names is replaced whole. */
  static update(model: Model, patch: Partial<ModelInput>) {
    return Object.keys(patch).length === 0 ? model : Model.make({ ...Model.input(model), ...patch })
  }
}

export interface LLMRequest extends Conversation, CallOptions {
  readonly id?: string
  readonly model: Model
  /** Without it, nothing is marked. */
  readonly cache?: CachePolicy
  /** How often a provider that is busy is asked again. Never by default: most callers have a policy of their own. */
  readonly retries?: number
  /** The caller's own, as is the next: no protocol sends them. */
  readonly responseFormat?: JsonRecord
  readonly metadata?: JsonRecord
}

export const LLMRequest = {
  update: <Request extends LLMRequest>(request: Request, patch: Partial<LLMRequest>): Request => ({
    ...request,
    ...patch
  })
}

/** What a protocol puts into its own words: the options of route, model and request are merged. */
export interface ProtocolRequest extends LLMRequest {
  readonly generation: GenerationOptions
  readonly providerOptions: ProviderOptions
}
