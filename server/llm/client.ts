// Asks a model and tells its answer, whichever provider gives it.

import { Cause, Context, Effect, Layer, Stream } from "effect"
import { isReadonlyArrayNonEmpty } from "effect/Array"
import { applyCachePolicy } from "#server/llm/cache-policy.ts"
import { invalidOutput, invalidRequest, LLMError, transportError } from "#server/llm/error.ts"
import { type LLMEvent } from "#server/llm/event.ts"
import { mergeRecords } from "#server/llm/merge-records.ts"
import { type LLMRequest, type Model } from "#server/llm/model.ts"
import { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import { type CallOptions, type HttpOptions, type ProtocolRequest } from "#server/llm/request.ts"
import { emptyResponse, type LLMResponse, reduceResponseState } from "#server/llm/response.ts"
import { ToolSchemaProjection } from "#server/llm/tool-schema-projection.ts"
import { type Fetch } from "#server/llm/transport/transport.ts"
import { errorMessage } from "#server/runtime/error-text.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class LLMClient extends Context.Service<
  LLMClient,
  {
    /**
     * The answer as it comes. Nothing is sent before the stream is read, nobody tries again after a failure, and ending
     * the stream closes the connection.
     */
    readonly stream: (request: LLMRequest) => Stream.Stream<LLMEvent, LLMError, Fetch>
    readonly generate: (request: LLMRequest) => Effect.Effect<LLMResponse, LLMError, Fetch>
  }
>()("@kestrune/LLMClient") {
  static readonly layer = Layer.sync(LLMClient, () => {
    const stream = (request: LLMRequest) => Stream.unwrap(ask(request))
    const generate = (request: LLMRequest) => Stream.runFold(stream(request), () => emptyResponse, reduceResponseState)
    return LLMClient.of({ stream, generate })
  })
  static readonly node = LayerNode.make({ service: LLMClient, layer: LLMClient.layer })
}

const ask = Effect.fn("LLMClient.ask")(function* (request: LLMRequest) {
  const { protocol, provider } = request.model
  const { told, call } = yield* prepare(request)
  const answer = new StreamLifecycle()
  const { step, end } = protocol.read(answer, told)
  const incoming = yield* protocol.transport(call, (event) => {
    if (!answer.isOver) step(event)
  })

  const arrive = async () => {
    const canFollow = await incoming.read()
    if (canFollow || answer.isOver) return
    end?.()
    if (!answer.isOver) throw transportError("The answer arrived incomplete")
  }

  let failure: LLMError | undefined
  /** Everything that the next bytes complete; nothing when all has been told. What came before a failure still counts. */
  const next = async () => {
    while (!answer.isOver && failure === undefined) {
      await arrive().catch((error) => {
        if (answer.isOver) return
        const message = `Invalid ${protocol.name} event from ${provider}`
        failure = error instanceof LLMError ? error : invalidOutput(message, error)
      })
      const events = answer.take()
      if (isReadonlyArrayNonEmpty(events)) return events
    }
    if (failure !== undefined) throw failure
    await incoming.finish?.()
    return undefined
  }
  const pull = Effect.tryPromise({ try: next, catch: (error) => error as LLMError }).pipe(
    Effect.flatMap((events) => (events === undefined ? Cause.done() : Effect.succeed(events)))
  )
  return Stream.fromPull(Effect.succeed(pull))
})

/** Puts a request into the words of its model's protocol. */
export const prepare = Effect.fnUntraced(function* (request: LLMRequest) {
  const { model, tools } = request
  const { generation = {}, providerOptions = {}, http = {} } = mergeOptions(model.defaults ?? {}, request)
  const told: ProtocolRequest = {
    ...applyCachePolicy(request),
    tools: tools.map((tool) => ({
      ...tool,
      inputSchema: ToolSchemaProjection.modelCompatibility(tool.inputSchema, model.toolSchema)
    })),
    generation,
    providerOptions
  }
  const given = headersOf(http)
  const unsigned = yield* Effect.try({
    try: () => ({
      url: addressOf(model, http),
      headers: model.protocol.headers?.(told, given) ?? given,
      body: JSON.stringify(mergeRecords({ ...model.protocol.body(told) }, http.body ?? {}))
    }),
    catch: (error) =>
      error instanceof LLMError ? error : invalidRequest(`${model.protocol.name}: ${errorMessage(error)}`)
  })
  const headers = model.auth === undefined ? unsigned.headers : yield* model.auth(unsigned)
  // The reason would repeat the value, which can be the key.
  yield* Effect.try({ try: () => new Headers(headers), catch: () => invalidRequest(unsendable) })
  return { told, call: { ...unsigned, headers } }
})

const unsendable = "The provider's key or one of its headers holds characters that cannot be sent"

const mergeOptions = (...options: ReadonlyArray<CallOptions>): CallOptions =>
  mergeRecords(
    ...options.map(({ generation = {}, providerOptions = {}, http = {} }) => ({ generation, providerOptions, http }))
  )

const addressOf = ({ id, baseURL, protocol: { path } }: Model, { query = {} }: HttpOptions) => {
  const address = baseURL.replace(/\/+$/, "") + (typeof path === "string" ? path : path(id))
  if (!URL.canParse(address)) throw invalidRequest(`"${baseURL}" is not an address. Check the provider's baseURL.`)
  const url = new URL(address)
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
  return url.href
}

/** The names of headers know no capitals; the later one holds. */
const headersOf = ({ headers = {} }: HttpOptions): Readonly<Record<string, string>> => ({
  "content-type": "application/json",
  ...Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
})
