// Routes for conversations of the second runtime.

import { Context, Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { guessMime } from "#common/file-name/media-type.ts"
import { NamedError } from "#common/records/named-error.ts"
import { SessionModel } from "#common/records/session.ts"
import { ModelChoice, promptFields, PromptPayload, SessionAdmission } from "#common/records/v2/prompt-payload.ts"
import type { Prompt } from "#common/records/v2/prompt.ts"
import { RevertState, SessionInfoV2 } from "#common/records/v2/session.ts"
import type { SessionInput } from "#server/history/v2/input.ts"
import { badRequest, errorWithStatus, InvalidRequestError } from "#server/http/error.ts"
import { noSuchFolder } from "#server/http/instance-context.ts"
import { api, operation, sendUnvalidated } from "#server/http/route.ts"
import {
  InvalidCursorError,
  MessageNotFoundError,
  SessionBusyError,
  SessionNotFoundError,
  withApiErrors
} from "#server/http/v2/error.ts"
import { withServices } from "#server/http/v2/location.ts"
import { sessionPage, SessionsQuery } from "#server/http/v2/session-list.ts"
import { SessionLocationMiddleware, SharedMiddleware } from "#server/http/v2/session-location.ts"
import { LocationQuery, requestedLocation } from "#server/http/workspace/routing.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"
import { RevertIncompleteError } from "#server/session/revert/reverted-files.ts"
import { SessionCommandV2 } from "#server/session/v2/command.ts"
import { SessionExecution } from "#server/session/v2/execution.ts"
import { SessionRevertV2 } from "#server/session/v2/revert.ts"
import { SessionV2 } from "#server/session/v2/session.ts"
import { noteUserRequest } from "#server/tool/file/rules.ts"

/**
 * These short names stand in for the schema calls that recur below. With `optionalKey` a key may
 * be absent, which differs from a key that holds `undefined`. The spreads further down keep to
 * that by leaving absent values out entirely.
 */
const text = Schema.String
const optional = Schema.optionalKey
/**
 * Handlers spread these parameters into the input of the services, as in `{ ...params, ...payload
 * }`. A parameter added here would therefore reach fork, rename, prompt and the others too.
 */
const params = { sessionID: text }
const sessionPath = "/api/session/:sessionID"
/**
 * Describes an answer of the form `{ data: ... }`, which `wrapData` builds at run time. A route
 * that declares one needs the other, or the answer doesn't fit its schema. The list route has a
 * shape of its own, as its cursor stands beside `data`.
 */
const data = <Data extends Schema.Top>(data: Data) => Schema.Struct({ data })
const noContent = HttpApiSchema.NoContent

const notFoundError = SessionNotFoundError
/**
 * Shared by prompt, compact and command, which all end in `admit`: it looks up the session and
 * then checks its folder, and either step can refuse the request. `as const` keeps the tuple, so
 * the command route can spread it and add its own error.
 */
const promptErrors = [notFoundError, InvalidRequestError, badRequest] as const
/**
 * Shared by the three revert routes, of which only stage adds an error for an unknown message. A
 * revert that ends with `RevertIncompleteError` is answered with status 409.
 */
const revertErrors = [SessionBusyError, errorWithStatus(RevertIncompleteError, 409)] as const

/**
 * Middleware of a group covers the endpoints added before it, so the order of calls matters. The
 * first batch gets `SharedMiddleware`; command and the revert routes come after it, and each
 * brings `SessionLocationMiddleware` instead, because their handlers use `SessionCommandV2` and
 * `SessionRevertV2` directly. A payload list that contains `NoContent` accepts a request without a
 * body, and the handler then gets no payload object.
 */
export const SessionGroupV2 = HttpApiGroup.make("server.session")
  .add(
    HttpApiEndpoint.get("list", "/api/session", {
      query: SessionsQuery,
      success: Schema.Struct({
        data: Schema.Array(SessionInfoV2),
        cursor: Schema.Struct({ previous: optional(text), next: optional(text) })
      }),
      error: [InvalidCursorError, InvalidRequestError]
    }).annotateMerge(operation("v2.session.list", "List sessions", "The newest 50 sessions, or a page of others.")),
    HttpApiEndpoint.post("create", "/api/session", {
      query: LocationQuery,
      payload: [
        Schema.Struct({
          id: optional(text),
          title: optional(text),
          agent: optional(text),
          model: optional(SessionModel)
        }),
        HttpApiSchema.NoContent
      ],
      success: data(SessionInfoV2),
      error: [InvalidRequestError, badRequest]
    }).annotateMerge(
      operation(
        "v2.session.create",
        "Create session",
        "With the identifier of a session that exists, returns that one."
      )
    ),
    HttpApiEndpoint.get("active", "/api/session/active", {
      success: data(Schema.Record(text, Schema.Struct({ type: Schema.Literal("running") })))
    }).annotateMerge(operation("v2.session.active", "List running sessions")),
    HttpApiEndpoint.get("get", sessionPath, {
      params,
      success: data(SessionInfoV2),
      error: notFoundError
    }).annotateMerge(operation("v2.session.get", "Get session")),
    HttpApiEndpoint.delete("remove", sessionPath, { params, success: noContent, error: notFoundError }).annotateMerge(
      operation("v2.session.remove", "Delete session", "Stops what runs in it, and deletes all sessions below it too.")
    ),
    HttpApiEndpoint.post("fork", `${sessionPath}/fork`, {
      params,
      payload: [Schema.Struct({ messageID: optional(text) }), HttpApiSchema.NoContent],
      success: data(SessionInfoV2),
      error: notFoundError
    }).annotateMerge(
      operation("v2.session.fork", "Fork session", "Copies the conversation up to, and without, the given message.")
    ),
    HttpApiEndpoint.post("rename", `${sessionPath}/rename`, {
      params,
      payload: Schema.Struct({ title: text }),
      success: noContent,
      error: notFoundError
    }).annotateMerge(operation("v2.session.rename", "Rename session")),
    HttpApiEndpoint.post("prompt", `${sessionPath}/prompt`, {
      params,
      payload: PromptPayload,
      success: data(SessionAdmission),
      error: promptErrors
    }).annotateMerge(
      operation("v2.session.prompt", "Send a prompt", "Answers when the prompt is stored. Events tell the rest.")
    ),
    HttpApiEndpoint.post("compact", `${sessionPath}/compact`, {
      params,
      payload: [Schema.Struct({ id: optional(text), model: optional(ModelChoice) }), HttpApiSchema.NoContent],
      success: data(SessionAdmission),
      error: promptErrors
    }).annotateMerge(operation("v2.session.compact", "Summarize session", "Asks for a summary of the conversation.")),
    HttpApiEndpoint.post("interrupt", `${sessionPath}/interrupt`, {
      params,
      success: noContent,
      error: notFoundError
    }).annotateMerge(
      operation("v2.session.interrupt", "Interrupt session", "Answers when nothing runs in the session any more.")
    )
  )
  .middleware(SharedMiddleware)
  .add(
    HttpApiEndpoint.post("command", `${sessionPath}/command`, {
      params,
      payload: Schema.Struct({ ...promptFields, command: text, arguments: optional(text) }),
      success: data(SessionAdmission),
      error: [...promptErrors, errorWithStatus(NamedError.Unknown, 400)]
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(operation("v2.session.command", "Run a slash command", "Answers when its prompt is stored.")),
    HttpApiEndpoint.post("stage", `${sessionPath}/revert/stage`, {
      params,
      payload: Schema.Struct({ messageID: text, files: optional(Schema.Boolean) }),
      success: data(RevertState),
      error: [...revertErrors, MessageNotFoundError]
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        operation(
          "v2.session.revert.stage",
          "Stage session revert",
          "Stage or move a reversible session boundary and optionally apply its file changes. The named message is the last one that stays."
        )
      ),
    HttpApiEndpoint.post("clear", `${sessionPath}/revert/clear`, { params, success: noContent, error: revertErrors })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(operation("v2.session.revert.clear", "Clear staged revert")),
    HttpApiEndpoint.post("commit", `${sessionPath}/revert/commit`, { params, success: noContent, error: revertErrors })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(operation("v2.session.revert.commit", "Commit staged revert"))
  )
  .annotateMerge(OpenApi.annotations({ title: "sessions", description: "Conversations of the second runtime." }))

/**
 * Fixes the service, so that handlers only pick the method they need. It leaves errors as they
 * are; callers put `withApiErrors` around it where the service's errors have to become those the
 * route declares.
 */
const withSessions = <A, E, R>(work: (sessions: SessionV2["Service"]) => Effect.Effect<A, E, R>) => SessionV2.use(work)
const wrapData = <A, E, R>(work: Effect.Effect<A, E, R>) => Effect.map(work, (data) => ({ data }))

/**
 * The group name must be that of `SessionGroupV2`, and `handleAll` takes a handler for each
 * endpoint under the endpoint's own name. The helpers further down are constants that don't exist
 * yet when this line runs. That works because only the bodies of handlers use them, and these run
 * when a request comes.
 */
export const SessionHandlersV2 = HttpApiBuilder.group(api.add(SessionGroupV2), "server.session", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("SessionV2HttpApi.list")(({ query }) => sendUnvalidated(sessionPage(query))),
    create: Effect.fn("SessionV2HttpApi.create")(function* ({ payload }) {
      // The folder is checked before the service is called, so no session is created for a folder
      // that doesn't exist.
      const { directory, workspace: workspaceID } = yield* requestedLocation
      yield* requireFolder(directory)
      // `workspaceID` is left out when the request names no workspace, rather than set to
      // `undefined`.
      const location = { directory, ...(workspaceID !== undefined && { workspaceID }) }
      // A request without a body has no payload, and spreading `undefined` adds nothing, so the
      // location alone is passed on. With `{ title: "a" }` in folder `/p`, the input is `{ title:
      // "a", location: { directory: "/p" } }`.
      return yield* sendUnvalidated(wrapData(withSessions(({ create }) => create({ ...payload, location }))))
    }),
    active: Effect.fn("SessionV2HttpApi.active")(function* () {
      // Turns the identifiers into a record with one key for each session: if `ses_1` and `ses_2`
      // run, the answer is `{ data: { ses_1: { type: "running" }, ses_2: { type: "running" } } }`.
      // If nothing runs, `data` is an empty object.
      const runningSessions = yield* SessionExecution.use(({ active }) => active())
      return { data: Object.fromEntries(Array.from(runningSessions, (id) => [id, { type: "running" as const }])) }
    }),
    get: Effect.fn("SessionV2HttpApi.get")(({ params: { sessionID } }) =>
      sendUnvalidated(wrapData(withApiErrors(withSessions(({ get }) => get(sessionID)))))
    ),
    remove: Effect.fn("SessionV2HttpApi.remove")(({ params: { sessionID } }) =>
      withApiErrors(withSessions(({ remove }) => remove(sessionID)))
    ),
    fork: Effect.fn("SessionV2HttpApi.fork")(({ params, payload }) =>
      sendUnvalidated(wrapData(withApiErrors(withSessions(({ fork }) => fork({ ...params, ...payload })))))
    ),
    rename: Effect.fn("SessionV2HttpApi.rename")(({ params, payload }) =>
      withApiErrors(withSessions(({ rename }) => rename({ ...params, ...payload })))
    ),
    interrupt: Effect.fn("SessionV2HttpApi.interrupt")(({ params: { sessionID } }) =>
      withApiErrors(withSessions(({ interrupt }) => interrupt(sessionID)))
    ),

    prompt: Effect.fn("SessionV2HttpApi.prompt")(({ params, payload }) => {
      // Comes before `admit`, because the stored prompt may start work that depends on the note.
      // Compact and command go to `admit` without it.
      noteUserRequest(params.sessionID)
      // The payload is taken apart by three helpers, each of which picks its own keys, so the
      // order of these spreads decides nothing. In compact the order does count: `delivery:
      // "compact"` stands last and its prompt text is empty.
      return admit({ ...params, ...promptOptions(payload), ...choicesOf(payload), prompt: promptOf(payload) })
    }),
    compact: Effect.fn("SessionV2HttpApi.compact")(({ params, payload = {} }) =>
      admit({ ...params, ...promptOptions(payload), ...choicesOf(payload), prompt: { text: "" }, delivery: "compact" })
    ),
    command: Effect.fn("SessionV2HttpApi.command")(function* ({ params, payload }) {
      // `arguments` can't be the name of a variable in a module, hence the new name. A command
      // sent without arguments is expanded with an empty string.
      const { command, arguments: typedArguments = "", files } = payload
      // The expanded text becomes the prompt. Whatever else `expand` returns is collected in
      // `promptFields`, which hides the import of that name inside this handler.
      const { text, ...promptFields } = yield* withApiErrors(
        SessionCommandV2.use(({ expand }) => expand({ ...params, command, arguments: typedArguments }))
      )
      // The later spread wins, so what the command itself prescribes goes before the choice in the
      // request. If the request asks for agent `a` and the expansion returns agent `b`, the prompt
      // runs with `b`.
      const choices = { ...choicesOf(payload), ...promptFields }
      // From here on a command is an ordinary prompt, with the same checks and the same end of a
      // staged revert. An expansion that fails returns earlier and leaves the session as it was.
      return yield* admit({
        ...params,
        ...promptOptions(payload),
        ...choices,
        prompt: promptOf({ text, ...(files && { files }) })
      })
    }),

    stage: Effect.fn("SessionV2HttpApi.stage")(({ params, payload }) =>
      sendUnvalidated(wrapData(withApiErrors(SessionRevertV2.use(({ stage }) => stage({ ...params, ...payload })))))
    ),
    clear: Effect.fn("SessionV2HttpApi.clear")(({ params: { sessionID } }) =>
      withApiErrors(SessionRevertV2.use(({ clear }) => clear(sessionID)))
    ),
    commit: Effect.fn("SessionV2HttpApi.commit")(({ params: { sessionID } }) =>
      withApiErrors(SessionRevertV2.use(({ commit }) => commit(sessionID)))
    )
  })
)

/**
 * Ends the request through `noSuchFolder` if the path isn't a folder, and otherwise yields
 * nothing. Callers run it before they change anything. `Effect.promise` has no error channel, so a
 * rejection of `isDirectory` would count as a defect, not as a declared error.
 */
const requireFolder = Effect.fnUntraced(function* (directory: string) {
  if (!(yield* Effect.promise(() => isDirectory(directory)))) yield* noSuchFolder(directory)
})

/**
 * Copies only the values that are set, so that the service sees a missing key and not `undefined`.
 * The body of compact has no `delivery`, so there this yields an `id` at most.
 */
const promptOptions = ({ id, delivery }: Pick<PromptPayload, "id" | "delivery">) => ({
  ...(id !== undefined && { id }),
  ...(delivery !== undefined && { delivery })
})

/**
 * The one way by which prompt, compact and command store their input. The order matters: an
 * unknown session or a missing folder ends the request while a staged revert is still untouched,
 * and the prompt is stored only after that revert is finished. If finishing fails, no prompt is
 * stored.
 */
const admit = Effect.fnUntraced(function* (input: Parameters<SessionV2["Service"]["prompt"]>[0]) {
  const { location, revert } = yield* withApiErrors(withSessions(({ get }) => get(input.sessionID)))
  // A run could create a moved folder again at its old place.
  yield* requireFolder(location.directory)
  // Sessions without a staged revert skip this, and so don't ask for the runtime of their location
  // here.
  if (revert !== undefined) {
    // The prompt makes it final.
    const { runtime } = yield* LocationServiceMap
    // The routes for prompt and compact lack `SessionLocationMiddleware`, so the revert service
    // has to be fetched by hand. It is taken from the runtime of the session's own location, not
    // from a folder that the request names.
    const reverts = Context.get(withServices(yield* runtime(location)), SessionRevertV2)
    // Must be done before the prompt is stored, since the prompt has to continue the conversation
    // as the revert leaves it.
    yield* withApiErrors(reverts.finish(input.sessionID))
  }
  return { data: toAdmission(yield* withApiErrors(withSessions(({ prompt }) => prompt(input)))) }
})

/**
 * Converts the prompt of a request into the stored form, in which `mention` is called `source`. A
 * MIME type that the client sends is kept; otherwise it is guessed from the URI. Missing and empty
 * lists both leave their key out: `files?.length` is then `undefined` or 0, and spreading either
 * adds nothing.
 */
const promptOf = ({ text, files, agents }: Pick<PromptPayload, "text" | "files" | "agents">): Prompt => ({
  text,
  ...(files?.length && {
    files: files.map(({ mention, mime, ...file }) => ({
      ...file,
      mime: mime ?? guessMime(file.uri),
      ...(mention && { source: mention })
    }))
  }),
  ...(agents?.length && { agents: agents.map(({ name, mention }) => ({ name, ...(mention && { source: mention }) })) })
})

/** Returns the agent and the model of a prompt, which become the session's. */
function choicesOf({ agent, model, variant }: Omit<PromptPayload, "text">) {
  // The identifier of the model may come as `id` or as `modelID`, and `id` wins if both are
  // present. Without a model both names are `undefined`.
  const { providerID, id = model?.modelID } = model ?? {}
  // A variant inside `model` goes before the one beside it. `{ model: { providerID: "lab",
  // modelID: "m9" }, variant: "high" }` gives `{ id: "m9", providerID: "lab", variant: "high" }`.
  const chosenVariant = model?.variant ?? variant
  // A model needs both its provider and its identifier. A variant alone, or half of the pair,
  // yields no model at all, and the result then has no `model` key.
  const chosenModel: SessionModel | undefined =
    providerID === undefined || id === undefined
      ? undefined
      : { id, providerID, ...(chosenVariant !== undefined && { variant: chosenVariant }) }
  return { ...(agent !== undefined && { agent }), ...(chosenModel && { model: chosenModel }) }
}

/**
 * Shapes the stored input for the client. A compaction drops its prompt and its delivery, as
 * `compact` passes an empty text anyway; a user prompt returns its text but not its files or
 * agents. All other fields of the input pass through, so a field added to `SessionInput` shows up
 * in the answer too.
 */
const toAdmission = ({ prompt, delivery, ...input }: SessionInput): SessionAdmission =>
  delivery === "compact"
    ? { ...input, type: "compaction" }
    : { ...input, type: "user", data: { text: prompt.text }, delivery }
