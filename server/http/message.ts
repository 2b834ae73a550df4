// Conversations as talk: reading the messages, sending one, and stopping the answer to it.

import { Cause, Effect, Fiber, Schema } from "effect"
import { type HttpServerRequest, HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { ModelRef, RequestPart, StoredMessage } from "#common/message.ts"
import { decodeCursor } from "#server/history/cursor.ts"
import { MessageV2, type PageInput } from "#server/history/message.ts"
import { failure, notFound } from "#server/http/error.ts"
import {
  InstanceContextMiddleware,
  SessionContextMiddleware,
  WorkspaceRoutingQuery
} from "#server/http/instance-context.ts"
import { api, asStored, operation, ServerStopping } from "#server/http/route.ts"
import { currentInstance } from "#server/runtime/instance.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { type PromptInput } from "#server/session/user-message.ts"

const text = Schema.String
const optional = Schema.optionalKey
const query = WorkspaceRoutingQuery
const params = { sessionID: text }
const one = "/session/:sessionID"

const isCursor = Schema.makeFilter((before: string) => decodeCursor(before) !== undefined, { expected: "a cursor" })
const Page = Schema.Struct({ ...query, limit: optional(Schema.Natural), before: optional(text.check(isCursor)) }).check(
  Schema.makeFilter(({ limit, before }) => before === undefined || limit !== undefined, {
    expected: "a limit beside the cursor"
  })
)

const Prompt = Schema.Struct({
  messageID: optional(text),
  model: optional(ModelRef),
  agent: optional(text),
  variant: optional(text),
  tools: optional(Schema.Record(text, Schema.Boolean)),
  system: optional(text),
  noReply: optional(Schema.Boolean),
  parts: Schema.Array(RequestPart)
})

export const MessageGroup = HttpApiGroup.make("message")
  .add(
    HttpApiEndpoint.post("prompt", `${one}/message`, {
      params,
      query,
      payload: Prompt,
      success: StoredMessage
    }).annotateMerge(operation("session.prompt", "Send a message", "Answers when the turn has ended.")),
    HttpApiEndpoint.post("promptAsync", `${one}/prompt_async`, {
      params,
      query,
      payload: Prompt,
      success: HttpApiSchema.NoContent
    }).annotateMerge(operation("session.promptAsync", "Send a message without waiting for the answer")),
    HttpApiEndpoint.post("abort", `${one}/abort`, { params, query, success: Schema.Boolean }).annotateMerge(
      operation("session.abort", "Stop the turn of a session")
    ),
    HttpApiEndpoint.post("summarize", `${one}/summarize`, {
      params,
      query,
      payload: ModelRef,
      success: Schema.Boolean
    }).annotateMerge(operation("session.summarize", "Replace the conversation so far by a summary"))
  )
  .middleware(InstanceContextMiddleware)
  .add(
    HttpApiEndpoint.get("messages", `${one}/message`, {
      params,
      query: Page,
      success: Schema.Array(StoredMessage),
      error: notFound
    }).annotateMerge(operation("session.messages", "List messages", "Oldest first, page by page from the newest on.")),
    HttpApiEndpoint.get("message", `${one}/message/:messageID`, {
      params: { ...params, messageID: text },
      query,
      success: StoredMessage,
      error: notFound
    }).annotateMerge(operation("session.message", "Get message"))
  )
  .middleware(SessionContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "session" }))

export const MessageHandlers = HttpApiBuilder.group(api.add(MessageGroup), "message", (handlers) =>
  handlers.handleAll({
    messages: ({ params, query: { limit = 0, before }, request }) =>
      limit === 0
        ? asStored(MessageV2.use((messages) => messages.all(params.sessionID)))
        : page(request, { ...params, limit, ...(before !== undefined && { before }) }),
    message: ({ params }) => asStored(MessageV2.use((messages) => messages.get(params))),

    // Whoever hangs up has sent the message all the same, even while the folder is still being opened.
    prompt: {
      handler: ({ params, payload }) => asStored(Effect.flatten(prompt({ ...params, ...payload }))),
      options: { uninterruptible: true }
    },
    promptAsync: {
      handler: ({ params, payload }) => Effect.asVoid(prompt({ ...params, ...payload })),
      options: { uninterruptible: true }
    },
    summarize: {
      handler: ({ params, payload }) =>
        SessionPrompt.use((prompts) => inFolder(prompts.summarize({ ...params, model: payload }))).pipe(
          Effect.flatMap(answer),
          Effect.map(({ info }) => ("error" in info ? failure(502, info.error) : true))
        ),
      options: { uninterruptible: true }
    },
    abort: ({ params }) => SessionPrompt.use((prompts) => prompts.cancel(params.sessionID)).pipe(Effect.as(true))
  })
)

/** Returns once the message is stored, with the wait for its answer. */
const prompt = Effect.fnUntraced(function* ({
  noReply = false,
  ...input
}: PromptInput & { readonly noReply?: boolean }) {
  const prompts = yield* SessionPrompt
  const message = yield* Effect.orDie(prompts.store(input))
  return noReply ? Effect.succeed(message) : answer(yield* inFolder(prompts.answer(message)))
})

/** A turn belongs to the open folder, not to the request that begins it. */
const inFolder = <A>(turn: Effect.Effect<A, unknown>) =>
  Effect.flatMap(currentInstance, ({ scope }) =>
    turn.pipe(
      Effect.tapCause((cause) =>
        Cause.hasInterruptsOnly(cause) ? Effect.void : Effect.logWarning("the turn has failed", cause)
      ),
      Effect.forkIn(scope, { startImmediately: true })
    )
  )

const answer = <A>(turn: Fiber.Fiber<A, unknown>) =>
  ServerStopping.use((stopping) =>
    Effect.raceFirst(Effect.orDie(Fiber.join(turn)), Effect.andThen(stopping.await, Effect.interrupt))
  ).pipe(Effect.interruptible)

/** Headers tell where the next older page is. */
const page = Effect.fnUntraced(function* (request: HttpServerRequest.HttpServerRequest, input: PageInput) {
  const { items, cursor } = yield* MessageV2.use((messages) => messages.page(input))
  if (cursor === undefined) return HttpServerResponse.jsonUnsafe(items)
  const next = new URL(request.originalUrl, "http://127.0.0.1")
  next.searchParams.set("limit", String(input.limit))
  next.searchParams.set("before", cursor)
  return HttpServerResponse.jsonUnsafe(items, {
    headers: {
      "access-control-expose-headers": "Link, X-Next-Cursor",
      link: `<${next}>; rel="next"`,
      "x-next-cursor": cursor
    }
  })
})
