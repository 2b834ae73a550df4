// A model and the way to it, and a request to it.

import type { Effect, Stream } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { LLMError } from "#server/llm/error.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import type {
  CachePolicy,
  CallOptions,
  Conversation,
  GenerationOptions,
  ProviderOptions,
  StringRecord
} from "#server/llm/request.ts"
import type { Auth } from "#server/llm/transport/auth.ts"
import type { Fetch, HttpCall } from "#server/llm/transport/call.ts"
import type { Runtime, Transport } from "#server/llm/transport/transport.ts"

/** In tokens. */
interface ModelLimits {
  readonly context?: number
  readonly output?: number
}

/** What a request leaves open. */
interface ModelDefaults extends CallOptions {
  readonly limits?: ModelLimits | undefined
}

interface ModelCompatibility {
  /** The dialect of JSON Schema that this family of models takes, where it is not the protocol's. */
  readonly toolSchema?: "gemini" | "moonshot"
}

interface ModelInput {
  /** As the provider names it. */
  readonly id: string
  readonly provider: string
  readonly route: ModelRoute
  readonly defaults?: ModelDefaults | undefined
  readonly compatibility?: ModelCompatibility | undefined
}

/** Made by a route, which the facades choose. */
export class Model {
  readonly id: string
  readonly provider: string
  readonly route: ModelRoute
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

export interface Endpoint {
  readonly baseURL?: string | undefined
  readonly query?: StringRecord | undefined
}

export interface RouteDefaults extends ModelDefaults {
  readonly headers?: StringRecord | undefined
}

export interface RoutePatch extends RouteDefaults {
  readonly id?: string | undefined
  readonly provider?: string | undefined
  readonly endpoint?: Endpoint | undefined
  readonly auth?: Auth | undefined
  readonly transport?: Transport | undefined
}

/** Everything that it takes to reach the models of one provider in one protocol. */
export interface ModelRoute {
  readonly id: string
  readonly provider: string | undefined
  /** The protocol's id. */
  readonly protocol: string
  readonly endpoint: Endpoint
  readonly auth: Auth
  readonly transport: Transport
  readonly defaults: RouteDefaults
  /** How many marks for the cache a request can carry; nothing where the protocol has none. */
  readonly breakpointCap: number | undefined
  readonly body: (request: ProtocolRequest) => Effect.Effect<object, LLMError>
  /** Another route, which is this one wherever the patch says nothing. */
  readonly with: (patch: RoutePatch) => ModelRoute
  readonly model: (input: Omit<ModelInput, "route" | "provider"> & { readonly provider?: string }) => Model
  readonly prepareTransport: (body: object, request: ProtocolRequest) => Effect.Effect<HttpCall, LLMError>
  readonly streamPrepared: (
    call: HttpCall,
    request: ProtocolRequest,
    runtime: Runtime
  ) => Stream.Stream<LLMEvent, LLMError, Fetch>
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
