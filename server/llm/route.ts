// Makes a route from a protocol, an address, a login and a transport.

import { Effect } from "effect"
import { readAnswer } from "#server/llm/answer-stream.ts"
import { errorText, invalidRequest, LLMError } from "#server/llm/error.ts"
import { mergeCallOptions, mergeStringRecords } from "#server/llm/merge-options.ts"
import { mergeRecords } from "#server/llm/merge-records.ts"
import { type Endpoint, Model, type ModelRoute, type ProtocolRequest, type RouteDefaults } from "#server/llm/model.ts"
import type { Protocol } from "#server/llm/protocol/protocol.ts"
import { checkContent } from "#server/llm/protocol/provider-shared.ts"
import type { StringRecord } from "#server/llm/request.ts"
import { Auth, toLLMError } from "#server/llm/transport/auth.ts"
import { type Framing, httpJson } from "#server/llm/transport/http.ts"
import type { Transport } from "#server/llm/transport/transport.ts"

type RouteInput = {
  readonly id: string
  readonly provider?: string | undefined
  readonly protocol: Protocol
  readonly endpoint: Endpoint
  readonly auth?: Auth
  /** The route's own, below those of every request. */
  readonly headers?: StringRecord
  readonly defaults?: RouteDefaults
} & ({ readonly transport: Transport } | { readonly framing: Framing })

function make(input: RouteInput): ModelRoute {
  const { id, provider, protocol, endpoint, auth = Auth.none } = input
  const transport = "transport" in input ? input.transport : httpJson(input.framing)
  const defaults = mergeRouteDefaults(undefined, input.defaults ?? {})

  /** What is thrown while a request is written says what is wrong with it. */
  const write = <A>(words: () => A) =>
    Effect.try({
      try: words,
      catch: (error) => (error instanceof LLMError ? error : invalidRequest(`${protocol.id}: ${errorText(error)}`))
    })

  const route: ModelRoute = {
    id,
    provider,
    protocol: protocol.id,
    endpoint,
    auth,
    transport,
    defaults,
    breakpointCap: protocol.breakpointCap,

    with: ({ id = route.id, provider = route.provider, auth = route.auth, transport = route.transport, ...patch }) => {
      const { endpoint: moved, ...more } = patch
      const merged = {
        endpoint: mergeRecords({ ...endpoint }, { ...moved }),
        defaults: mergeRouteDefaults(defaults, more)
      }
      return make({ ...input, id, provider, auth, transport, ...merged })
    },

    model(model) {
      const owner = provider ?? model.provider
      if (owner === undefined) throw new Error(`Route.model(${id}) requires a provider`)
      if (endpoint.baseURL === undefined) {
        throw new Error(`Route.model(${id}) requires an endpoint baseURL — configure it on the route first`)
      }
      return Model.make({ ...model, provider: owner, route })
    },

    body: (request) =>
      write(() => {
        checkContent(protocol.id, request.messages)
        return protocol.body(request)
      }),

    prepareTransport: Effect.fnUntraced(function* (body, request) {
      const { http = {}, retries } = request
      const given = inLowerCase({ "content-type": "application/json", ...input.headers, ...http.headers })
      const unsigned = yield* write(() => ({
        url: addressOf(endpoint, protocol, request),
        headers: protocol.headers?.(request, given) ?? given,
        body: JSON.stringify(mergeRecords({ ...body }, http.body ?? {}))
      }))
      const headers = yield* Effect.mapError(auth.apply(unsigned), toLLMError)
      // The reason would repeat the value, which can be the key.
      yield* Effect.try({ try: () => new Headers(headers), catch: () => invalidRequest(unsendable) })
      return { ...unsigned, headers, retries }
    }),

    streamPrepared: (call, request, runtime) =>
      readAnswer(protocol, request, call, (onFrame) => transport.frames(call, runtime, onFrame))
  }
  return route
}

export const Route = { make }

/** Headers that are given as defaults travel with every request. Limits are replaced whole. */
function mergeRouteDefaults(base: RouteDefaults | undefined, patch: RouteDefaults): RouteDefaults {
  const headers = mergeStringRecords(base?.headers, patch.headers)
  const limits = patch.limits ?? base?.limits
  return { ...base, ...patch, headers, limits, ...mergeCallOptions(base, patch, { http: { headers } }) }
}

const unsendable = "The provider's key or one of its headers holds characters that cannot be sent"

/** A base URL can have a query of its own, and so can the protocol's path. */
function addressOf({ baseURL = "", query }: Endpoint, { path }: Protocol, { model, http }: ProtocolRequest) {
  const url = URL.parse(baseURL)
  if (url === null) throw invalidRequest("The provider's baseURL is not an address")
  const [below = "", asked] = (typeof path === "string" ? path : path(model.id)).split("?")
  url.pathname = url.pathname.replace(/\/+$/, "") + below
  const parameters = { ...Object.fromEntries(new URLSearchParams(asked)), ...query, ...http?.query }
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value)
  return url.href
}

/** The names of headers know no capitals; the later one holds. */
const inLowerCase = (headers: StringRecord): StringRecord =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
