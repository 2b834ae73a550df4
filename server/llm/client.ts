// Sends a request to a model and streams its answer, the same way for every provider.

import { Context, Effect, Layer, Option, Stream } from "effect"
import { applyCachePolicy, capBreakpoints } from "#server/llm/cache-policy.ts"
import type { LLMError } from "#server/llm/error.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { resolveRequestOptions } from "#server/llm/merge.ts"
import type { LLMRequest, Model, ProtocolRequest } from "#server/llm/model.ts"
import { type LLMResponse, responseOf } from "#server/llm/response.ts"
import { ToolSchemaProjection } from "#server/llm/tool-schema-projection.ts"
import type { Fetch } from "#server/llm/transport/call.ts"
import { RequestExecutor } from "#server/llm/transport/request-executor.ts"
import { WebSocketExecutor } from "#server/llm/transport/web-socket-executor.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

interface PreparedRequest {
  readonly id: string
  readonly route: string
  readonly protocol: string
  readonly model: Model
  readonly body: object
  readonly metadata: { readonly transport: string }
}

export class LLMClient extends Context.Service<
  LLMClient,
  {
    /** Returns the request as it would be sent, without sending it. */
    readonly prepare: (request: LLMRequest) => Effect.Effect<PreparedRequest, LLMError>
    /** Sends the request when the stream is first read. Ending the stream closes the connection. */
    readonly stream: (request: LLMRequest) => Stream.Stream<LLMEvent, LLMError, Fetch>
    readonly generate: (request: LLMRequest) => Effect.Effect<LLMResponse, LLMError, Fetch>
  }
>()("@kestrune/LLMClient") {
  /** Uses the executors of the context. `WebSocketExecutor` is optional. */
  static readonly layerOverExecutors = Layer.effect(LLMClient, Effect.gen(make))
  static readonly layer = Layer.provide(LLMClient.layerOverExecutors, [RequestExecutor.layer, WebSocketExecutor.layer])
  static readonly node = LayerNode.make({ service: LLMClient, layer: LLMClient.layer })

  static readonly prepare = (request: LLMRequest) => LLMClient.use((client) => client.prepare(request))
  static readonly stream = (request: LLMRequest) => Stream.unwrap(LLMClient.useSync((client) => client.stream(request)))
  static readonly generate = (request: LLMRequest) => LLMClient.use((client) => client.generate(request))
}

function* make() {
  const http = yield* RequestExecutor
  const webSocket = Option.getOrUndefined(yield* Effect.serviceOption(WebSocketExecutor))
  const stream = (request: LLMRequest) =>
    compileRequest(request).pipe(
      Effect.map(({ route, call, sentRequest }) => route.streamPrepared(call, sentRequest, { http, webSocket })),
      Stream.unwrap
    )
  const generate = (request: LLMRequest) => Effect.map(Stream.runCollect(stream(request)), responseOf)
  return LLMClient.of({ prepare, stream, generate })
}

const prepare = Effect.fn("LLMClient.prepare")(function* (request: LLMRequest) {
  const { id = "request", model } = request
  const { route, body } = yield* compileRequest(request)
  return { id, route: route.id, protocol: route.protocol, model, body, metadata: { transport: route.transport.id } }
})

/** Translates a request into the HTTP call of its model's protocol. */
export const compileRequest = Effect.fn("LLM.compile")(function* (request: LLMRequest) {
  const { route } = request.model
  const cap = route.breakpointCap
  const resolved = applyCachePolicy(withCompatibleTools(resolveRequestOptions(request)))
  const { capped: sentRequest, dropped } =
    cap === undefined ? { capped: resolved, dropped: 0 } : capBreakpoints(resolved, cap)
  if (dropped > 0) {
    yield* Effect.logWarning(
      `${route.protocol}: dropped ${dropped} cache breakpoint(s); the API allows at most ${cap} per request.`
    )
  }
  const body = yield* route.body(sentRequest)
  return { sentRequest, route, body, call: yield* route.prepareTransport(body, sentRequest) }
})

/** Converts the tools' schemas to what the model accepts. Removes all tools when the model may not call any. */
function withCompatibleTools(request: ProtocolRequest): ProtocolRequest {
  const { model, tools, toolChoice } = request
  const compatibleTools = (toolChoice?.type === "none" ? [] : tools).map((tool) => ({
    ...tool,
    inputSchema: ToolSchemaProjection.modelCompatibility(tool.inputSchema, model.compatibility?.toolSchema)
  }))
  return { ...request, tools: compatibleTools }
}
