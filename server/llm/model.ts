// A model, the route to its provider, and the request to it.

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

/** Token counts. */
interface ModelLimits {
  readonly context?: number
  readonly output?: number
}

/** Defaults for what a request doesn't set. */
interface ModelDefaults extends CallOptions {
  readonly limits?: ModelLimits | undefined
}

interface ModelCompatibility {
  /** The JSON Schema dialect that these models accept for tools, if it differs from the protocol's. */
  readonly toolSchema?: "gemini" | "moonshot"
}

interface ModelInput {
  /** The provider's id for the model. */
  readonly id: string
  readonly provider: string
  readonly route: ModelRoute
  readonly defaults?: ModelDefaults | undefined
  readonly compatibility?: ModelCompatibility | undefined
}

/** Create models with a facade (`openAI.model("…")`) or with `route.model`. */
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

  /** Properties in the patch replace the old ones; they are not merged. */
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

/** Everything needed to call the models of one provider through one protocol. */
export interface ModelRoute {
  readonly id: string
  readonly provider: string | undefined
  /** The id of the protocol. */
  readonly protocol: string
  readonly endpoint: Endpoint
  readonly auth: Auth
  readonly transport: Transport
  readonly defaults: RouteDefaults
  /** The maximum number of cache marks in a request, or undefined if the protocol has none. */
  readonly breakpointCap: number | undefined
  readonly body: (request: ProtocolRequest) => Effect.Effect<object, LLMError>
  /** Returns a copy of the route with the patch applied. */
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
  /** Which parts to mark for the provider's cache. Default: none. */
  readonly cache?: CachePolicy
  /** How often to retry when the provider is busy. Default 0, as most callers have a retry policy of their own. */
  readonly retries?: number
  /** `responseFormat` and `metadata` are for the caller only. They are never sent. */
  readonly responseFormat?: JsonRecord
  readonly metadata?: JsonRecord
}

export const LLMRequest = {
  update: <Request extends LLMRequest>(request: Request, patch: Partial<LLMRequest>): Request => ({
    ...request,
    ...patch
  })
}

/** A request after the options of route, model and request have been merged. Protocols translate this. */
export interface ProtocolRequest extends LLMRequest {
  readonly generation: GenerationOptions
  readonly providerOptions: ProviderOptions
}
