// Routes that create, list, change and delete sessions.

import { resolve } from "node:path"
import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import {
  SessionCreateInput,
  Session as SessionRecord,
  SessionUpdateInput,
  SessionStatus as Status,
  Todo
} from "#common/records/session.ts"
import { decodeCursor, encodeCursor } from "#server/history/cursor.ts"
import type { SessionFilter } from "#server/history/session/list.ts"
import { Session } from "#server/history/session/session.ts"
import { stopTree } from "#server/history/session/tree.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { BadRequest, badRequest, errorWithStatus } from "#server/http/error.ts"
import {
  FolderMayBeGone,
  InstanceContextMiddleware,
  noSuchFolder,
  requireFolder
} from "#server/http/instance-context.ts"
import { pageResponse } from "#server/http/page-response.ts"
import { api, operation, sendUnvalidated } from "#server/http/route.ts"
import {
  isPlaceNamed,
  routedSession,
  WorkspaceRouteContext,
  WorkspaceRoutingMiddleware,
  WorkspaceRoutingQuery
} from "#server/http/workspace/routing.ts"
import { Flag } from "#server/runtime/flag.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { ShareServiceError } from "#server/session/share/service.ts"
import { SessionShare, SharingDisabledError } from "#server/session/share/share.ts"
import { SessionStatus } from "#server/session/status.ts"

const text = Schema.String
const optional = Schema.optionalKey
const query = WorkspaceRoutingQuery
const params = { sessionID: text }
const sessionPath = "/session/:sessionID"
const shareServiceError = errorWithStatus(ShareServiceError, 502)

/**
 * Makes a query field optional and describes it for the API document. The description is set on
 * the inner schema, before the key becomes optional.
 */
const described = <S extends Schema.Top>(schema: S, description: string) => optional(schema.annotate({ description }))

/**
 * The filters of a session list without the cursor, which the list endpoint adds itself. The
 * default of 100 for "limit" isn't applied by the schema but by the handler, so the description
 * and the handler must change together.
 */
export const SessionQuery = {
  ...query,
  roots: described(Schema.Boolean, "Only sessions without a parent."),
  start: described(Schema.Finite, "Only sessions that changed at or after this time, in epoch milliseconds."),
  search: described(text, "A part of the title."),
  limit: described(Schema.Natural, "Maximum number of sessions to return. Defaults to 100.")
}

/**
 * The instance context covers the eight endpoints added before it, while the workspace routing
 * covers all. Only "list" is marked with FolderMayBeGone, and its handler accordingly copes with a
 * missing instance. "create" and "fork" accept NoContent beside their struct, so a POST without a
 * body is valid.
 */
export const SessionGroup = HttpApiGroup.make("session")
  .add(
    HttpApiEndpoint.get("list", "/session", {
      query: { ...SessionQuery, cursor: described(text, 'The header "X-Next-Cursor" of the previous page.') },
      success: Schema.Array(SessionRecord),
      error: badRequest
    })
      .annotate(FolderMayBeGone, true)
      .annotateMerge(
        operation(
          "session.list",
          "List sessions",
          'The sessions of the folder, last changed first. If there are more than "limit", a header leads to the next page.'
        )
      ),
    HttpApiEndpoint.post("create", "/session", {
      query,
      payload: [SessionCreateInput, HttpApiSchema.NoContent],
      success: SessionRecord
    }).annotateMerge(operation("session.create", "Create session")),
    HttpApiEndpoint.get("status", "/session/status", { query, success: Schema.Record(text, Status) }).annotateMerge(
      operation(
        "session.status",
        "Get the status of all sessions that are not idle",
        "In the folder that the request names, or else in all that are open."
      )
    ),
    HttpApiEndpoint.patch("update", sessionPath, {
      params,
      query,
      payload: SessionUpdateInput,
      success: SessionRecord
    }).annotateMerge(operation("session.update", "Update session")),
    HttpApiEndpoint.delete("delete", sessionPath, { params, query, success: Schema.Boolean }).annotateMerge(
      operation("session.delete", "Delete session")
    ),
    HttpApiEndpoint.post("fork", `${sessionPath}/fork`, {
      params,
      query,
      payload: [Schema.Struct({ messageID: optional(text) }), HttpApiSchema.NoContent],
      success: SessionRecord
    }).annotateMerge(operation("session.fork", "Fork session")),
    HttpApiEndpoint.post("share", `${sessionPath}/share`, {
      params,
      query,
      success: SessionRecord,
      error: [errorWithStatus(SharingDisabledError, 400), shareServiceError]
    }).annotateMerge(operation("session.share", "Share session", "Gives the conversation a public page.")),
    HttpApiEndpoint.delete("unshare", `${sessionPath}/share`, {
      params,
      query,
      success: SessionRecord,
      error: shareServiceError
    }).annotateMerge(operation("session.unshare", "Unshare session", "Withdraws the public page."))
  )
  .middleware(InstanceContextMiddleware)
  // Reading a session doesn't open its folder. So it is fast, and works even if the folder's settings are invalid.
  .add(
    HttpApiEndpoint.get("get", sessionPath, { params, query, success: SessionRecord }).annotateMerge(
      operation("session.get", "Get session")
    ),
    HttpApiEndpoint.get("children", `${sessionPath}/children`, {
      params,
      query,
      success: Schema.Array(SessionRecord)
    }).annotateMerge(operation("session.children", "List the sessions below a session")),
    HttpApiEndpoint.get("todo", `${sessionPath}/todo`, { params, query, success: Schema.Array(Todo) }).annotateMerge(
      operation("session.todo", "Get the todo list of a session")
    )
  )
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "session", description: "Conversations and their messages." }))

/**
 * The list handler takes "directory" and "workspace" out of the query, because the place comes
 * from WorkspaceRouteContext. What remains in "filter" is roots, start and search.
 */
export const SessionHandlers = HttpApiBuilder.group(api.add(SessionGroup), "session", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("SessionHttpApi.list")(function* ({
      query: { directory: _directory, workspace: _workspace, limit = 100, cursor, ...filter },
      request
    }) {
      // Undefined has two causes here: no cursor was sent, or it can't be decoded. The check below
      // tells them apart. Otherwise a broken cursor would quietly return the first page again, and
      // a client that follows pages might never end.
      const after = cursor === undefined ? undefined : decodeCursor(cursor)
      if (cursor !== undefined && after === undefined) {
        return yield* Effect.fail(new BadRequest({ message: "Invalid cursor", kind: "Query" }))
      }
      // One more session shows whether there is another page.
      const found = yield* list({ ...filter, limit: limit + 1, ...(after && { after }) })
      // With a limit of 2 and three sessions found, the page holds two and "last" is the second.
      // With only two found, nothing was cut off, "last" is undefined and no next page is
      // announced.
      const page = found.slice(0, limit)
      const last = found.length > limit ? page.at(-1) : undefined
      // Built from the last session that is sent, not from the extra one. With the extra one as
      // the cursor, the next page would start after it, and no page would show it. The ID goes
      // along with the time, as two sessions can have changed in the same millisecond.
      const next = last && {
        parameter: "cursor",
        cursor: encodeCursor({ id: last.id, time: last.time.updated }),
        limit
      }
      return pageResponse(request, page, next)
    }),
    create: Effect.fn("SessionHttpApi.create")(function* ({ payload }) {
      yield* requireFolder
      const { workspaceID } = yield* WorkspaceRouteContext
      // The workspace of the route replaces one in the payload. If the route has none, the key is
      // left out instead of being set to undefined. A request without a body spreads to nothing,
      // so the service then gets an empty object.
      const input = { ...payload, ...(workspaceID !== undefined && { workspaceID }) }
      const { parentID } = input
      // Fails if the parent doesn't exist, since no list would show the new session.
      if (parentID !== undefined) yield* Session.use((sessions) => sessions.get(parentID))
      return yield* sendUnvalidated(SessionShare.use((shares) => shares.create(input)))
    }),
    status: Effect.fn("SessionHttpApi.status")(function* () {
      const status = yield* SessionStatus
      // As the condition of one expression, isPlaceNamed chooses between the named folder and all
      // open ones, and the outer yield* runs just the chosen effect.
      return yield* (yield* isPlaceNamed) ? status.list() : status.listAll()
    }),

    get: Effect.fn("SessionHttpApi.get")(({ params }) => sendUnvalidated(routedSession(params.sessionID))),
    children: Effect.fn("SessionHttpApi.children")(function* ({ params }) {
      // Resolves the session first, so an unknown ID fails here instead of giving an empty list.
      // This route runs without the instance context, so it must not rely on a current instance.
      const { id } = yield* routedSession(params.sessionID)
      return yield* sendUnvalidated(Session.use((sessions) => sessions.children(id)))
    }),
    todo: Effect.fn("SessionHttpApi.todo")(function* ({ params }) {
      const { id } = yield* routedSession(params.sessionID)
      return yield* SessionTodo.use((todo) => todo.get(id))
    }),

    update: Effect.fn("SessionHttpApi.update")(({ params, payload }) =>
      sendUnvalidated(update(params.sessionID, payload))
    ),
    delete: Effect.fn("SessionHttpApi.delete")(({ params }) => Effect.as(remove(params.sessionID), true)),
    share: Effect.fn("SessionHttpApi.share")(({ params }) =>
      sessionAfter(
        params.sessionID,
        SessionShare.use((shares) => shares.share(params.sessionID))
      )
    ),
    unshare: Effect.fn("SessionHttpApi.unshare")(({ params }) =>
      sessionAfter(
        params.sessionID,
        SessionShare.use((shares) => shares.unshare(params.sessionID))
      )
    ),
    fork: Effect.fn("SessionHttpApi.fork")(({ params, payload }) =>
      sendUnvalidated(Session.use((sessions) => sessions.fork({ ...params, ...payload })))
    )
  })
)

/**
 * Lists by one of two ways. With an instance, the folder is open and its own list is used. Without
 * one, the stored sessions of that directory are read, and the request fails only if there are
 * none at all.
 */
const list = Effect.fnUntraced(function* (filter: SessionFilter) {
  const sessions = yield* Session
  const { workspaceID, ...place } = yield* WorkspaceRouteContext
  // Makes the path absolute and removes dot segments, so "/a/b/../c" is looked up as "/a/c". The
  // same spelling serves both ways below.
  const directory = resolve(place.directory)
  // InstanceRef is read as an optional value here. Code that demands an instance would fail for a
  // folder that is gone, before the stored sessions could be tried.
  if ((yield* InstanceRef) !== undefined) {
    // Sessions from another server have a folder on that server.
    const remoteFilter = workspaceID !== undefined && workspaceID !== Flag.KESTRUNE_WORKSPACE_ID && { workspaceID }
    return yield* sessions.list({
      ...filter,
      alias: directory,
      ...(remoteFilter && { ...remoteFilter, scope: "project" })
    })
  }

  // The folder was moved or its drive removed, but its conversations still exist.
  const listStored = (filter: SessionFilter) => sessions.listGlobal({ ...filter, directory, archived: true })
  // Asks for a single session without the caller's filter. So a search that matches nothing in a
  // known folder returns an empty list, and only a folder without any stored session counts as
  // missing.
  if ((yield* listStored({ limit: 1 })).length === 0) return yield* noSuchFolder(directory)
  // Drops the project that listGlobal returns with each session, so both ways give the same kind
  // of record.
  return (yield* listStored(filter)).map(({ project, ...session }) => session)
})

/**
 * Applies only the fields that were given, one service call after another. Since it is
 * uninterruptible, a client that disconnects can't stop it between two calls. A call that fails
 * still ends it, and the changes before that call remain.
 */
const update = Effect.fnUntraced(function* (sessionID: string, changes: SessionUpdateInput) {
  const sessions = yield* Session
  const { title, time, metadata, permission } = changes
  // Compares with undefined instead of testing for truth, so that an empty title counts as given.
  if (title !== undefined) yield* sessions.setTitle({ sessionID, title })
  if (metadata !== undefined) yield* sessions.setMetadata({ sessionID, metadata })
  if (permission !== undefined) yield* sessions.setPermission({ sessionID, permission })
  if (time !== undefined) {
    // The two levels matter: without "time" nothing is called, while an empty "time" calls
    // setArchived without a time. With an archived value of 5, it gets "time: 5".
    yield* sessions.setArchived({ sessionID, ...(time.archived !== undefined && { time: time.archived }) })
  }
  // Read after the last change, so that the response shows all of them.
  return yield* sessions.get(sessionID)
}, Effect.uninterruptible)

/** Returns the session after a change. */
const sessionAfter = <A, E, R>(sessionID: string, change: Effect.Effect<A, E, R>) =>
  Effect.andThen(change, sendUnvalidated(Session.use((sessions) => sessions.get(sessionID))))

/** Deletes a session, after stopping all work on it and its child sessions. */
const remove = Effect.fnUntraced(function* (sessionID: string) {
  const sessions = yield* Session
  const prompts = yield* SessionPrompt
  // Must come before the removal, or else running prompts would go on working for a deleted
  // session. stopTree gets the sessions to find the children, and "cancel" as the step for each.
  // That method is passed on its own, so it must not depend on "this".
  yield* stopTree(sessions, sessionID, prompts.cancel)
  // As the whole function is uninterruptible, a disconnect can't leave the work stopped but the
  // session still there.
  yield* sessions.remove(sessionID)
}, Effect.uninterruptible)
