// Routes that read the messages of a conversation, send a prompt, and abort a turn.

import { Cause, Effect, Fiber, Schema } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiError, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { ModelRef, StoredError, StoredMessage } from "#common/records/message.ts"
import { NamedError } from "#common/records/named-error.ts"
import { CommandRequest, PromptRequest, ShellRequest } from "#common/records/prompt.ts"
import { CommandTemplateError } from "#server/config/command/command.ts"
import { decodeCursor } from "#server/history/cursor.ts"
import { IdentifierTakenError, MessageV2 } from "#server/history/message/message.ts"
import { errorResponse, errorWithStatus, notFound } from "#server/http/error.ts"
import { InstanceContextMiddleware, requireFolder } from "#server/http/instance-context.ts"
import { keepAlive } from "#server/http/long-response.ts"
import { pageResponse } from "#server/http/page-response.ts"
import { api, operation, sendUnvalidated, ServerStopping } from "#server/http/route.ts"
import { routedSession, WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { ImageDecodeError, ImageSizeError } from "#server/project/image.ts"
import { ModelNotFoundError, NoModelsError, NoProvidersError } from "#server/provider/error.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { SessionBusyError } from "#server/session/run-state.ts"

const text = Schema.String
const optional = Schema.optionalKey
const query = WorkspaceRoutingQuery
const params = { sessionID: text }
const sessionPath = "/session/:sessionID"

/**
 * Shared by both reading routes. A missing `brief` counts as false in the handlers.
 */
const BriefQuery = { ...query, brief: optional(Schema.Boolean) }
/**
 * The schema alone accepts `before` without `limit`. The `messages` handler refuses that
 * combination.
 */
const PageQuery = {
  ...BriefQuery,
  limit: optional(
    Schema.Natural.annotate({ description: "Maximum number of messages to return. Without it, all are returned." })
  ),
  before: optional(
    text.annotate({ description: 'The header "X-Next-Cursor" of the previous page. Only together with a limit.' })
  )
}
const briefNote = 'With "brief=true" without the "url" of large attachments, except for pictures.'

/** The errors of starting a turn. An unknown agent is an "UnknownError". */
const turnErrors = [
  notFound,
  errorWithStatus(NamedError.Unknown, 400),
  errorWithStatus(ModelNotFoundError, 400),
  errorWithStatus(IdentifierTakenError, 400),
  errorWithStatus(NoProvidersError, 400),
  errorWithStatus(NoModelsError, 400),
  errorWithStatus(ImageDecodeError, 400),
  errorWithStatus(ImageSizeError, 400)
] as const
/**
 * Listed only for the shell and summarize routes, beside the errors that every turn can have.
 */
const busy = errorWithStatus(SessionBusyError, 409)

/**
 * A middleware covers the endpoints that were added before it. The seven routes down to
 * `summarize` thus get the instance context and the routing, while the two reading routes, added
 * after the first middleware, get only the routing. Moving an endpoint across that line changes
 * whether its handler can use the current instance, which `forkTurn` and `requireFolder` depend
 * on.
 */
export const MessageGroup = HttpApiGroup.make("message")
  .add(
    HttpApiEndpoint.post("prompt", `${sessionPath}/message`, {
      params,
      query,
      payload: PromptRequest,
      success: StoredMessage,
      error: turnErrors
    }).annotateMerge(
      operation(
        "session.prompt",
        "Send a message",
        "Answers when the turn has ended. After four minutes it sends the headers, and from then on spaces before the answer; a failure after that breaks the connection."
      )
    ),
    HttpApiEndpoint.post("promptAsync", `${sessionPath}/prompt_async`, {
      params,
      query,
      payload: PromptRequest,
      success: HttpApiSchema.NoContent,
      error: turnErrors
    }).annotateMerge(
      operation(
        "session.promptAsync",
        "Send a message without waiting for the answer",
        'Answers when the message is stored. The event "session.idle" tells that the turn has ended.'
      )
    ),
    HttpApiEndpoint.post("command", `${sessionPath}/command`, {
      params,
      query,
      payload: CommandRequest,
      success: StoredMessage,
      error: [...turnErrors, errorWithStatus(CommandTemplateError, 502)]
    }).annotateMerge(operation("session.command", "Run a slash command", "Answers when the turn has ended.")),
    HttpApiEndpoint.post("shell", `${sessionPath}/shell`, {
      params,
      query,
      payload: ShellRequest,
      success: StoredMessage,
      error: [...turnErrors, busy]
    }).annotateMerge(operation("session.shell", "Run a line in the user's shell", "Answers when it has ended.")),
    HttpApiEndpoint.post("background", `/experimental${sessionPath}/background`, {
      params,
      query,
      success: Schema.Boolean,
      error: notFound
    }).annotateMerge(
      operation(
        "experimental.session.background",
        "Background subagents",
        "Detach any synchronous subagents currently blocking the session and continue them in the background."
      )
    ),
    HttpApiEndpoint.post("abort", `${sessionPath}/abort`, { params, query, success: Schema.Boolean }).annotateMerge(
      operation("session.abort", "Stop the turn of a session")
    ),
    HttpApiEndpoint.post("summarize", `${sessionPath}/summarize`, {
      params,
      query,
      payload: ModelRef,
      success: Schema.Boolean,
      error: [...turnErrors, busy, HttpApiSchema.status(502)(StoredError)]
    }).annotateMerge(operation("session.summarize", "Replace the conversation so far by a summary"))
  )
  .middleware(InstanceContextMiddleware)
  // Reading messages doesn't open the folder.
  .add(
    HttpApiEndpoint.get("messages", `${sessionPath}/message`, {
      params,
      query: PageQuery,
      success: Schema.Array(StoredMessage),
      error: HttpApiError.BadRequestNoContent
    }).annotateMerge(
      operation("session.messages", "List messages", `Oldest first, page by page from the newest on. ${briefNote}`)
    ),
    HttpApiEndpoint.get("message", `${sessionPath}/message/:messageID`, {
      params: { ...params, messageID: text },
      query: BriefQuery,
      success: StoredMessage
    }).annotateMerge(operation("session.message", "Get message", briefNote))
  )
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "session" }))

/**
 * The routes that run a turn share one path: `promptsOf` checks the session and folder, `forkTurn`
 * starts the work in the scope of the instance, and `respondAfter` waits for it. Only
 * `promptAsync` leaves out the last step. The turn belongs to the instance and not to the request,
 * so the end of a request doesn't end it.
 */
export const MessageHandlers = HttpApiBuilder.group(api.add(MessageGroup), "message", (handlers) =>
  handlers.handleAll({
    messages: Effect.fn("SessionHttpApi.messages")(function* ({
      params,
      query: { limit, before, brief = false },
      request
    }) {
      // A cursor makes sense only for a page, and must be decodable. For example, `?before=x`
      // without a limit gets status 400 before any message is read.
      if (before !== undefined && (limit === undefined || decodeCursor(before) === undefined)) {
        return yield* new HttpApiError.BadRequest({})
      }
      // A limit of 0 counts like a missing one, so `page` is called only with a limit above zero.
      if (!limit) return yield* sendUnvalidated(MessageV2.use((messages) => messages.all(params.sessionID)))
      // The key `before` is left out, rather than set to undefined, when the request has no
      // cursor. The first page is asked for in that way.
      const wanted = { ...params, limit, isBrief: brief, ...(before !== undefined && { before }) }
      const { items, cursor } = yield* MessageV2.use((messages) => messages.page(wanted))
      // No cursor means that no older page exists, and so none is announced. Otherwise the
      // response gets what it needs to build the link: the parameter's name, its new value and the
      // limit to repeat.
      return pageResponse(request, items, cursor === undefined ? undefined : { parameter: "before", cursor, limit })
    }),
    message: Effect.fn("SessionHttpApi.message")(({ params, query: { brief = false } }) =>
      sendUnvalidated(MessageV2.use((messages) => messages.get({ ...params, isBrief: brief })))
    ),

    // Uninterruptible: the message counts as sent even if the client disconnects while the folder is still being
    // opened.
    prompt: {
      handler: Effect.fn("SessionHttpApi.prompt")(function* ({ params, payload }) {
        // Must come before the fork: a missing session or folder is then refused while no turn has
        // started yet.
        const prompts = yield* promptsOf(params.sessionID)
        // The inner step starts the turn and gives its fiber at once, and the outer one waits for
        // that fiber.
        return yield* respondAfter(yield* forkTurn(prompts.prompt({ ...params, ...payload })))
      }),
      options: { uninterruptible: true }
    },
    promptAsync: {
      handler: Effect.fn("SessionHttpApi.promptAsync")(function* ({ params, payload }) {
        // The check also precedes the storing, so that no message is written for a session or
        // folder that doesn't exist.
        const prompts = yield* promptsOf(params.sessionID)
        // The message is stored before the response.
        const { info } = yield* prompts.createUserMessage({ ...params, ...payload })
        // The loop continues from the message just stored, identified by its id. With `noReply`
        // set to true the message is only stored and no turn starts. Nobody joins this fiber, so a
        // failure of the loop reaches the log through `forkTurn`, but not the client, which gets
        // its 204 regardless.
        if (payload.noReply !== true) yield* forkTurn(prompts.loop(params.sessionID, info.id))
      }),
      options: { uninterruptible: true }
    },
    command: {
      handler: Effect.fn("SessionHttpApi.command")(function* ({ params, payload }) {
        // Follows the same steps as `prompt`. An error of the command itself also comes back
        // through the joined fiber, which is why the endpoint lists one error more than the other
        // turns.
        const prompts = yield* promptsOf(params.sessionID)
        return yield* respondAfter(yield* forkTurn(prompts.command({ ...params, ...payload })))
      }),
      options: { uninterruptible: true }
    },
    shell: {
      handler: Effect.fn("SessionHttpApi.shell")(function* ({ params, payload }) {
        // A busy session is reported by the turn and not by `promptsOf`, so it reaches the client
        // through the joined fiber, as status 409.
        const prompts = yield* promptsOf(params.sessionID)
        return yield* respondAfter(yield* forkTurn(prompts.shell({ ...params, ...payload })))
      }),
      options: { uninterruptible: true }
    },
    summarize: {
      handler: Effect.fn("SessionHttpApi.summarize")(function* ({ params, payload: model }) {
        // The payload is a model reference, and is passed on nested under `model` instead of being
        // spread like the payloads of the other turns.
        const prompts = yield* promptsOf(params.sessionID)
        // A summary can end normally and still carry an error in its message. Such an answer
        // becomes a 502 with that error as its body, and any other becomes `true`; the summary
        // itself isn't sent. The test is for the presence of the key `error`, not for its value.
        return yield* respondAfter(yield* forkTurn(prompts.summarize({ ...params, model })), ({ info }) =>
          "error" in info ? errorResponse(502, info.error) : HttpServerResponse.jsonUnsafe(true)
        )
      }),
      options: { uninterruptible: true }
    },
    background: Effect.fn("SessionHttpApi.background")(function* ({ params }) {
      // Resolves the session first, so that an unknown one fails here. The folder isn't required
      // to exist, unlike for the routes that start a turn.
      const { id } = yield* routedSession(params.sessionID)
      return yield* SessionPrompt.use((prompts) => prompts.detachSubagents(id))
    }),
    abort: Effect.fn("SessionHttpApi.abort")(function* ({ params }) {
      // The result says only that the cancellation went through. It doesn't tell whether a turn
      // was running.
      const { id } = yield* routedSession(params.sessionID)
      yield* SessionPrompt.use((prompts) => prompts.cancel(id))
      return true
    })
  })
)

/** Fails if the session or its folder doesn't exist. */
const promptsOf = Effect.fnUntraced(function* (sessionID: string) {
  // Called for its failure alone, so the result is dropped. The session comes first, so that for a
  // missing session the client learns of that and not of a folder.
  yield* routedSession(sessionID)
  yield* requireFolder
  return yield* SessionPrompt
})

/** Runs a turn in the scope of the open folder, so that it continues after the request. */
const forkTurn = <A, E>(turn: Effect.Effect<A, E>) =>
  Effect.flatMap(currentInstance, ({ scope }) =>
    turn.pipe(
      Effect.tapCause((cause) =>
        Cause.hasInterruptsOnly(cause) ? Effect.void : Effect.logWarning("the turn has failed", cause)
      ),
      Effect.forkIn(scope, { startImmediately: true })
    )
  )

/** Responds when the turn has ended, or breaks off when the server stops. */
const respondAfter = <E>(
  turn: Fiber.Fiber<StoredMessage, E>,
  toResponse: (answer: StoredMessage) => HttpServerResponse.HttpServerResponse = HttpServerResponse.jsonUnsafe
) =>
  ServerStopping.use((stopping) => {
    // `raceFirst` settles with whichever side finishes first, even if that is a failure or an
    // interruption, whereas `race` would go on waiting for a success. A failed turn thus fails the
    // request with its own error, and a stopping server ends the wait even if the turn never does.
    // Losing the race interrupts only the joining and not the turn's fiber, which lives in the
    // instance's scope.
    const ended = Effect.raceFirst(Fiber.join(turn), Effect.andThen(stopping.await, Effect.interrupt))
    // `keepAlive` receives the wait itself and not its result, since it has to act while the turn
    // is still running. `toResponse` sees only successful answers; failures pass by it unchanged.
    return keepAlive(Effect.map(ended, toResponse))
  })
