// Combines a protocol, an endpoint, authentication and a transport into a route.

import { Cause, Effect, type Scope, Stream } from "effect"
import { isReadonlyArrayNonEmpty, type NonEmptyReadonlyArray } from "effect/Array"
import { errorText, eventError, invalidRequest, LLMError, streamError } from "#server/llm/error.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { mergeCallOptions, mergeRecords, mergeStringRecords } from "#server/llm/merge.ts"
import { type Endpoint, Model, type ModelRoute, type ProtocolRequest, type RouteDefaults } from "#server/llm/model.ts"
import type { Protocol } from "#server/llm/protocol/protocol.ts"
import { checkContent } from "#server/llm/protocol/provider-shared.ts"
import { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import type { StringRecord } from "#server/llm/request.ts"
import { maskSecrets } from "#server/llm/secrets.ts"
import { Auth, toLLMError } from "#server/llm/transport/auth.ts"
import type { Fetch, HttpCall } from "#server/llm/transport/call.ts"
import { type Framing, httpJson } from "#server/llm/transport/http.ts"
import type { Frame, Incoming, Transport } from "#server/llm/transport/transport.ts"

type RouteInput = {
  readonly id: string
  readonly provider?: string | undefined
  readonly protocol: Protocol
  readonly endpoint: Endpoint
  readonly auth?: Auth
  /** Sent with every request. Headers of the request take precedence. */
  readonly headers?: StringRecord
  readonly defaults?: RouteDefaults
} & ({ readonly transport: Transport } | { readonly framing: Framing })

/**
 * The route is a closure over `input`. `with` makes a new route and leaves this one unchanged, so
 * a route can be shared and varied.
 */
function make(input: RouteInput): ModelRoute {
  const { id, provider, protocol, endpoint, auth = Auth.none } = input
  const transport = "transport" in input ? input.transport : httpJson(input.framing)
  const defaults = mergeRouteDefaults(undefined, input.defaults ?? {})

  /** Errors thrown while a request is translated mean that the request is invalid. */
  const tryTranslate = <A>(translate: () => A) =>
    Effect.try({
      try: translate,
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

    // An `id`, `provider`, `auth` or `transport` of `undefined` keeps the current value. Headers
    // in the patch become defaults and do not replace `input.headers`. The transport is passed on
    // as built, so it takes precedence over a `framing` in `input`.
    with: ({ id = route.id, provider = route.provider, auth = route.auth, transport = route.transport, ...patch }) => {
      const { endpoint: endpointPatch, ...defaultsPatch } = patch
      const merged = {
        endpoint: mergeRecords({ ...endpoint }, { ...endpointPatch }),
        defaults: mergeRouteDefaults(defaults, defaultsPatch)
      }
      return make({ ...input, id, provider, auth, transport, ...merged })
    },

    model(model) {
      // The route's provider wins over the model's. Both checks throw while a model is set up, not
      // when a request is sent.
      const owner = provider ?? model.provider
      if (owner === undefined) throw new Error(`Route.model(${id}) requires a provider`)
      if (endpoint.baseURL === undefined) {
        throw new Error(`Route.model(${id}) requires an endpoint baseURL — configure it on the route first`)
      }
      return Model.make({ ...model, provider: owner, route })
    },

    body: (request) =>
      tryTranslate(() => {
        checkContent(protocol.id, request.messages)
        return protocol.body(request)
      }),

    prepareTransport: Effect.fnUntraced(function* (body, request) {
      const { http = {}, retries } = request
      // Later spreads win, and lower-casing comes last, so that a request's `Content-Type`
      // replaces the default and does not stand beside it.
      const baseHeaders = inLowerCase({ "content-type": "application/json", ...input.headers, ...http.headers })
      // The call must be complete before `auth.apply` receives it, since a signature would no
      // longer fit an address or body that changed later. What `protocol.headers` returns is the
      // full set, not an addition, and `http.body` overrides what the protocol wrote.
      const unsigned = yield* tryTranslate(() => ({
        url: addressOf(endpoint, protocol, request),
        headers: protocol.headers?.(request, baseHeaders) ?? baseHeaders,
        body: JSON.stringify(mergeRecords({ ...body }, http.body ?? {}))
      }))
      const headers = yield* Effect.mapError(auth.apply(unsigned), toLLMError)
      // The original error would contain the header's value, which can be the key.
      yield* Effect.try({ try: () => new Headers(headers), catch: () => invalidRequest(invalidHeaderMessage) })
      // The headers from `auth` replace the unsigned ones, so it has to return those too.
      return { ...unsigned, headers, retries }
    }),

    streamPrepared: (call, request, runtime) =>
      readAnswer(protocol, request, call, (onFrame) => transport.frames(call, runtime, onFrame))
  }
  return route
}

export const Route = { make }

/** Default headers are sent with every request. Limits are replaced as a whole. */
function mergeRouteDefaults(base: RouteDefaults | undefined, patch: RouteDefaults): RouteDefaults {
  // Merged separately, because spreading `patch` over `base` would drop the base's headers. The
  // merged headers are also passed on under `http`.
  const headers = mergeStringRecords(base?.headers, patch.headers)
  const limits = patch.limits ?? base?.limits
  return { ...base, ...patch, headers, limits, ...mergeCallOptions(base, patch, { http: { headers } }) }
}

const invalidHeaderMessage = "The provider's key or one of its headers holds characters that cannot be sent"

/** Both the base URL and the protocol's path can contain a query. */
function addressOf({ baseURL = "", query }: Endpoint, { path }: Protocol, { model, http }: ProtocolRequest) {
  const url = URL.parse(baseURL)
  if (url === null) throw invalidRequest("The provider's baseURL is not an address")
  // A path such as `/answer?alt=sse` yields `/answer` and `alt=sse`. If it were assigned to
  // `pathname` whole, the question mark would be escaped and the query would become part of the
  // path.
  const [protocolPath = "", search] = (typeof path === "string" ? path : path(model.id)).split("?")
  url.pathname = url.pathname.replace(/\/+$/, "") + protocolPath
  // From weakest to strongest: base URL, protocol path, endpoint, request. `set` replaces a
  // parameter of the same name in the base URL and leaves the others, so `?team=birds` with `v:
  // "4"` gives `?team=birds&v=4`.
  const parameters = { ...Object.fromEntries(new URLSearchParams(search)), ...query, ...http?.query }
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value)
  return url.href
}

/** Header names are case-insensitive. If two differ only in case, the later one wins. */
const inLowerCase = (headers: StringRecord): StringRecord =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))

type OpenFrames = (onFrame: (frame: Frame) => void) => Effect.Effect<Incoming, LLMError, Scope.Scope | Fetch>
type Pull = Effect.Effect<NonEmptyReadonlyArray<LLMEvent>, LLMError | Cause.Done>

/**
 * Turns the frames of a transport into events. Fails if the connection ends before the protocol has finished the answer,
 * after delivering the events that arrived before. This is the hot path of every answer, so frames are handled by plain
 * calls, and one effect delivers all events that arrived together.
 */
const readAnswer = (protocol: Protocol, request: ProtocolRequest, call: HttpCall, openFrames: OpenFrames) =>
  Effect.gen(function* () {
    const { provider, route } = request.model
    const label = `${provider}/${route.id}`
    // State shared by both sides: `step` and `end` work on it while frames arrive, and
    // `pullEvents` takes the events out.
    const answer = new StreamLifecycle((text) => maskSecrets(text, call))
    const { step, end } = protocol.read(answer, request)
    // Kept until the next pull, so that events which arrived before the failure are delivered
    // first.
    let failure: LLMError | undefined

    const incoming = yield* openFrames((frame) => {
      // Whatever arrives after the answer is over is ignored, even if it is not valid JSON.
      if (answer.isOver) return
      try {
        step(typeof frame === "string" ? JSON.parse(frame) : frame)
      } catch (error) {
        if (error instanceof LLMError) throw error
        const raw = maskSecrets(typeof frame === "string" ? frame : JSON.stringify(frame), call)
        throw eventError(route.id, `Invalid ${label} stream event`, raw)
      }
    })

    // Reads until there are events, since a read may bring none. If a read yields two events and
    // then throws, this call returns both, and the next one skips the loop and fails.
    const pullEvents = async (): Promise<Pull> => {
      while (!answer.isOver && failure === undefined) {
        try {
          const hasMore = await incoming.read()
          // When the connection closes, `end` is the protocol's last chance to finish the answer.
          // If it is still not over after that, it counts as incomplete.
          if (!hasMore && !answer.isOver) end?.()
          if (answer.isOver) incoming.release?.()
          else if (!hasMore) failure = streamError(route.id, "The answer arrived incomplete")
        } catch (error) {
          failure = error instanceof LLMError ? error : streamError(route.id, `Failed to read ${label} stream`, error)
        }
        const events = answer.takeEvents()
        if (isReadonlyArrayNonEmpty(events)) return Effect.succeed(events)
      }
      // A finished answer ends normally, even if `release` threw afterwards.
      return failure === undefined || answer.isOver ? Cause.done() : Effect.fail(failure)
    }
    // `Effect.promise` would turn a rejection into a defect, so `pullEvents` resolves to an effect
    // that carries the failure, and `flatten` runs it.
    return Stream.fromPull(Effect.succeed(Effect.flatten(Effect.promise(pullEvents))))
  }).pipe(Stream.unwrap)
