// Conversations as records: making, finding, changing and removing them.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { JsonRecord } from "#common/json.ts"
import { PermissionRuleset } from "#common/permission.ts"
import { Session as SessionRecord, SessionModel, SessionStatus as Status, Todo } from "#common/session.ts"
import { Session } from "#server/history/session.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { notFound } from "#server/http/error.ts"
import {
  CurrentSession,
  InstanceContextMiddleware,
  SessionContextMiddleware,
  WorkspaceRoutingQuery
} from "#server/http/instance-context.ts"
import { api, asStored, operation } from "#server/http/route.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { SessionStatus } from "#server/session/status.ts"

const text = Schema.String
/**
 * A key may be missing, but a key that is present with the value undefined doesn't match.
 */
const optional = Schema.optionalKey
const query = WorkspaceRoutingQuery
const params = { sessionID: text }
const one = "/session/:sessionID"

/**
 * No key is required, so an empty object is valid input, and the create endpoint also accepts a
 * request without a body.
 */
const CreateInput = Schema.Struct({
  parentID: optional(text),
  title: optional(text),
  agent: optional(text),
  model: optional(SessionModel),
  metadata: optional(JsonRecord),
  permission: optional(PermissionRuleset)
})
const UpdateInput = Schema.Struct({
  title: optional(text),
  /** Without `archived` the session comes back from the archive. */
  time: optional(Schema.Struct({ archived: optional(Schema.Finite) })),
  metadata: optional(JsonRecord),
  permission: optional(PermissionRuleset)
})
/**
 * Query parameters of the list endpoint. Those for routing are mixed in because one flat query
 * string carries both kinds; the handler separates them again.
 */
const Filter = {
  ...query,
  roots: optional(Schema.Boolean),
  start: optional(Schema.Finite),
  search: optional(text),
  limit: optional(Schema.Natural)
}

export const SessionGroup = HttpApiGroup.make("session")
  .add(
    HttpApiEndpoint.patch("update", one, {
      params,
      query,
      payload: UpdateInput,
      success: SessionRecord,
      error: notFound
    }).annotateMerge(operation("session.update", "Update session")),
    HttpApiEndpoint.delete("delete", one, { params, query, success: Schema.Boolean, error: notFound }).annotateMerge(
      operation("session.delete", "Delete session")
    ),
    HttpApiEndpoint.post("fork", `${one}/fork`, {
      params,
      query,
      payload: [Schema.Struct({ messageID: optional(text) }), HttpApiSchema.NoContent],
      success: SessionRecord,
      error: notFound
    }).annotateMerge(operation("session.fork", "Fork session"))
  )
  .middleware(InstanceContextMiddleware)
  // What only reads a conversation needs no open folder: it is there when the folder is gone.
  .add(
    HttpApiEndpoint.get("get", one, { params, query, success: SessionRecord }).annotateMerge(
      operation("session.get", "Get session")
    ),
    HttpApiEndpoint.get("children", `${one}/children`, {
      params,
      query,
      success: Schema.Array(SessionRecord)
    }).annotateMerge(operation("session.children", "List the sessions below a session")),
    HttpApiEndpoint.get("todo", `${one}/todo`, { params, query, success: Schema.Array(Todo) }).annotateMerge(
      operation("session.todo", "Get the todo list of a session")
    )
  )
  .middleware(SessionContextMiddleware)
  .add(
    HttpApiEndpoint.get("list", "/session", { query: Filter, success: Schema.Array(SessionRecord) })
      .middleware(InstanceContextMiddleware)
      .annotateMerge(operation("session.list", "List sessions", "The sessions of the folder, newest first.")),
    HttpApiEndpoint.post("create", "/session", {
      query,
      payload: [CreateInput, HttpApiSchema.NoContent],
      success: SessionRecord
    })
      .middleware(InstanceContextMiddleware)
      .annotateMerge(operation("session.create", "Create session")),
    HttpApiEndpoint.get("status", "/session/status", { query, success: Schema.Record(text, Status) })
      .middleware(InstanceContextMiddleware)
      .annotateMerge(operation("session.status", "Get the status of all sessions that are not idle"))
  )
  .annotateMerge(OpenApi.annotations({ title: "session", description: "Conversations and their messages." }))

export const SessionHandlers = HttpApiBuilder.group(api.add(SessionGroup), "session", (handlers) =>
  handlers.handleAll({
    // The directory belongs to routing, so it is taken out here and the remaining keys are passed
    // on as the filter.
    list: ({ query: { directory: _, ...filter } }) => asStored(Session.use((sessions) => sessions.list(filter))),
    // Without a body the payload is undefined, and the session is created from an empty object.
    create: ({ payload }) => asStored(Session.use((sessions) => sessions.create(payload ?? {}))),
    status: () => SessionStatus.use((status) => status.list()),

    // The session comes from the context of the request, so there is no lookup by ID here.
    get: () => asStored(CurrentSession),
    children: ({ params }) => asStored(Session.use((sessions) => sessions.children(params.sessionID))),
    todo: ({ params }) => SessionTodo.use((todo) => todo.get(params.sessionID)),

    update: ({ params, payload }) => asStored(update(params.sessionID, payload)),
    delete: ({ params }) => remove(params.sessionID).pipe(Effect.as(true)),
    // Spreading an undefined payload adds nothing, so without a body only sessionID is passed.
    // With the ID "a" and a body naming message "m", the call gets both.
    fork: ({ params, payload }) => asStored(Session.use((sessions) => sessions.fork({ ...params, ...payload })))
  })
)

/**
 * Applies the changes one after another, each with its own call. If one fails, those after it and
 * the final read are skipped.
 */
const update = Effect.fnUntraced(function* (sessionID: string, changes: typeof UpdateInput.Type) {
  const sessions = yield* Session
  const { title, time, metadata, permission } = changes
  // Only a missing key means no change: an empty title is still passed on.
  if (title !== undefined) yield* sessions.setTitle({ sessionID, title })
  if (metadata !== undefined) yield* sessions.setMetadata({ sessionID, metadata })
  if (permission !== undefined) yield* sessions.setPermission({ sessionID, permission })
  if (time !== undefined) {
    // An archived value of 5 becomes time: 5, and 0 is passed on as well. For an empty time object
    // the spread adds nothing, and the call without a time takes the session out of the archive.
    yield* sessions.setArchived({ sessionID, ...(time.archived !== undefined && { time: time.archived }) })
  }
  // Read again at the end, so that the answer contains the changes just made.
  return yield* sessions.get(sessionID)
})

/** Whatever still works on the session or on one below it is stopped first. */
const remove = Effect.fnUntraced(function* (sessionID: string) {
  const sessions = yield* Session
  const prompts = yield* SessionPrompt
  // Goes depth first and cancels a session before its children. If A has the children B and C, and
  // B has D, the order is A, B, D, C. The return type is written out because the function calls
  // itself, which TypeScript can't infer.
  const stop = Effect.fnUntraced(function* (id: string): Effect.fn.Return<void> {
    yield* prompts.cancel(id)
    for (const child of yield* sessions.children(id)) yield* stop(child.id)
  })
  yield* stop(sessionID)
  // Reached only after the whole tree has been cancelled, and called once, with the topmost ID.
  yield* sessions.remove(sessionID)
})
