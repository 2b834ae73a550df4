// The service for conversations: their records, messages and parts.

import { Clock, Context, Effect, Layer } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { Event } from "#common/records/event.ts"
import type { Message, Part, ReasoningPart, StoredMessage, TextPart } from "#common/records/message.ts"
import type { PermissionRuleset } from "#common/records/permission.ts"
import type { GlobalSession, SessionModel, Session as SessionRecord } from "#common/records/session.ts"
import { copyKnownFiles } from "#server/history/known-files.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { makeMessageWriter } from "#server/history/message/writer.ts"
import { registerProjectors } from "#server/history/projector.ts"
import { restoreFromEvents } from "#server/history/restore.ts"
import { copyConversation, withoutReverted, writeFork } from "#server/history/session/fork.ts"
import { type GlobalFilter, listByProject, listGlobal, type ProjectFilter } from "#server/history/session/list.ts"
import { newSession } from "#server/history/session/new.ts"
import { makeSessionRecords, timeOfUse } from "#server/history/session/record.ts"
import { fromRow, type SessionRow } from "#server/history/session/row.ts"
import { forkedTitle, isDefaultTitle } from "#server/history/title.ts"
import { Database } from "#server/runtime/database/database.ts"
import { type NotFoundError, sessionNotFound } from "#server/runtime/error/not-found.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import type { PublishOptions } from "#server/runtime/event/event.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Storage } from "#server/runtime/storage/storage.ts"

interface CreateInput {
  readonly parentID?: string
  readonly title?: string
  readonly agent?: string
  readonly model?: SessionModel
  readonly metadata?: JsonRecord
  readonly permission?: PermissionRuleset
  readonly workspaceID?: string
}

type Found<A> = Effect.Effect<A, NotFoundError>

export class Session extends Context.Service<
  Session,
  {
    readonly create: (input?: CreateInput) => Effect.Effect<SessionRecord>
    /** Copies the conversation up to, but not including, the given message. Reverted messages aren't copied. */
    readonly fork: (input: { readonly sessionID: string; readonly messageID?: string }) => Found<SessionRecord>
    readonly get: (sessionID: string) => Found<SessionRecord>
    /** The sessions of the current instance's directory, newest first. */
    readonly list: (filter?: Omit<ProjectFilter, "projectID" | "directory">) => Effect.Effect<readonly SessionRecord[]>
    /** The sessions of all projects, newest first. */
    readonly listGlobal: (filter: GlobalFilter) => Effect.Effect<readonly GlobalSession[]>
    readonly children: (sessionID: string) => Effect.Effect<readonly SessionRecord[]>
    /** Deletes the session, its messages and its child sessions. */
    readonly remove: (sessionID: string) => Found<void>

    /** The whole conversation, or its newest `limit` messages, oldest first. */
    readonly messages: (input: {
      readonly sessionID: string
      readonly limit?: number
    }) => Found<readonly StoredMessage[]>
    /**
     * Inserts or replaces by identifier, and returns what was stored: a new message gets a later time than all others
     * of its session.
     */
    readonly updateMessage: <A extends Message>(message: A) => Effect.Effect<A>
    /**
     * Inserts or replaces by identifier. A "step-finish" part adds its cost and tokens to the session in the same
     * transaction. A part whose message is gone is not stored.
     */
    readonly updatePart: <A extends Part>(part: A) => Effect.Effect<A>
    /** Stores a new message and its parts in one transaction. */
    readonly addMessage: <A extends Message>(message: StoredMessage<A>) => Effect.Effect<StoredMessage<A>>
    /**
     * Publishes text that was appended to a part. `part` contains it already. Readers see it at once, but it isn't
     * stored.
     */
    readonly appendText: (part: TextPart | ReasoningPart, delta: string) => Effect.Effect<void>
    /** Saves the current state of a growing part, so that it survives a crash. Publishes no event. */
    readonly keepPart: (part: Part) => Effect.Effect<void>
    readonly removeMessage: (input: { readonly sessionID: string; readonly messageID: string }) => Effect.Effect<void>
    readonly removePart: (input: {
      readonly sessionID: string
      readonly messageID: string
      readonly partID: string
    }) => Effect.Effect<void>

    readonly setTitle: (input: { readonly sessionID: string; readonly title: string }) => Found<void>
    /** Sets a generated title, unless the user has named the session meanwhile. */
    readonly setGeneratedTitle: (input: { readonly sessionID: string; readonly title: string }) => Found<void>
    /** Without `time`, the session is taken out of the archive. */
    readonly setArchived: (input: { readonly sessionID: string; readonly time?: number }) => Found<void>
    /** Without `workspaceID`, the session works in `directory`, by default its current one. */
    readonly setWorkspace: (input: {
      readonly sessionID: string
      readonly workspaceID?: string
      readonly directory?: string
    }) => Found<void>
    readonly setMetadata: (input: { readonly sessionID: string; readonly metadata: JsonRecord }) => Found<void>
    readonly setPermission: (input: {
      readonly sessionID: string
      readonly permission: PermissionRuleset
    }) => Found<void>
    /** Sets both at once. A member that is left out is cleared. */
    readonly setRevert: (
      input: Pick<SessionRecord, "revert" | "summary"> & { readonly sessionID: string }
    ) => Found<void>
    readonly clearRevert: (sessionID: string) => Found<void>
    /** Without `share`, the session is private again. */
    readonly setShare: (input: Pick<SessionRecord, "share"> & { readonly sessionID: string }) => Found<void>
    readonly setSummary: (input: Pick<SessionRecord, "summary"> & { readonly sessionID: string }) => Found<void>
    readonly setAgentModel: (input: {
      readonly sessionID: string
      readonly agent: string
      readonly model: SessionModel
    }) => Found<void>
  }
>()("@kestrune/Session") {
  static readonly layer = Layer.effect(Session, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Session,
    layer: Session.layer,
    dependencies: [Database.node, EventV2Bridge.node, MessageV2.node, Storage.node]
  })
}

function* make() {
  const database = yield* Database
  const { db } = database
  const events = yield* EventV2Bridge
  const messages = yield* MessageV2
  const storage = yield* Storage
  const records = yield* makeSessionRecords
  const writer = yield* makeMessageWriter(records)
  yield* registerProjectors
  // The other conversations can be used even if damaged events make no sense.
  if (database.isRecovered)
    yield* Effect.catchCause(db.withTransaction(restoreFromEvents(db)), (cause) =>
      Effect.logError("failed to restore conversations from their events", cause)
    )

  const insert = Effect.fnUntraced(function* (input: CreateInput, options?: PublishOptions) {
    const { directory, worktree, project } = yield* currentInstance
    const now = yield* Clock.currentTimeMillis
    const time = { created: now, updated: yield* timeOfUse(db, now) }
    const info = newSession({ directory, worktree, projectID: project.id }, now, { ...input, time })
    return yield* events.publish(Event.SessionCreated, { sessionID: info.id, info }, options)
  })

  /** Changes the record and its time of last use. For changes that the user makes or sees. */
  const edit = (sessionID: string, next: (session: SessionRecord) => SessionRecord) =>
    Effect.gen(function* () {
      const updated = yield* timeOfUse(db, yield* Clock.currentTimeMillis)
      yield* records.change(sessionID, (session) => {
        const { time, ...rest } = next(session)
        return { ...rest, time: { ...time, updated } }
      })
    })

  const removeTree = Effect.fnUntraced(
    function* (sessionID: string) {
      const rows = yield* db<SessionRow>`
        WITH RECURSIVE tree (id) AS (
          SELECT ${sessionID} UNION SELECT session.id FROM session JOIN tree ON session.parent_id = tree.id
        ) SELECT session.* FROM session JOIN tree USING (id)`
      if (rows.length === 0) return yield* sessionNotFound(sessionID)
      const sessions = rows.map(fromRow)
      for (const info of sessions) {
        yield* events.publish(Event.SessionDeleted, { sessionID: info.id, info })
        yield* events.remove(info.id)
      }
      return sessions
    },
    db.withTransaction,
    Effect.catchTag("SqlError", Effect.die)
  )

  return Session.of({
    ...writer,
    get: records.get,
    listGlobal: Effect.fn("Session.listGlobal")((filter) => listGlobal(db, filter)),
    create: Effect.fn("Session.create")((input = {}) => Effect.map(insert(input), ({ data }) => data.info)),
    fork: Effect.fn("Session.fork")(function* ({ sessionID, messageID }) {
      const { title, workspaceID, metadata, revert } = yield* records.get(sessionID)
      const history = withoutReverted(yield* messages.all(sessionID), revert)
      const end = history.findIndex(({ info }) => info.id === messageID)
      const copied = end < 0 ? history : history.slice(0, end)
      const create = Effect.gen(function* () {
        const fields = {
          ...(!isDefaultTitle(title) && { title: yield* forkedTitle(db, title) }),
          ...(workspaceID !== undefined && { workspaceID }),
          ...(metadata !== undefined && { metadata })
        }
        return yield* insert(fields, { isQuiet: true })
      })
      const copies = new Map<string, string>()
      return yield* writeFork(database, events, {
        create,
        steps: (to) => [
          ...copyConversation(events, copied, { sessionID: to, copies }),
          copyKnownFiles(db, { from: sessionID, to, copies })
        ]
      })
    }),
    list: Effect.fn("Session.list")(function* (filter) {
      const { directory, project } = yield* currentInstance
      return yield* listByProject(db, { ...filter, projectID: project.id, directory })
    }),
    children: Effect.fn("Session.children")(function* (sessionID) {
      const rows = yield* db<SessionRow>`
        SELECT * FROM session WHERE parent_id = ${sessionID} ORDER BY time_created, id DESC`
      return rows.map(fromRow)
    }, Effect.orDie),
    remove: Effect.fn("Session.remove")(function* (sessionID) {
      const removed = yield* removeTree(sessionID)
      // The stored diff of a revert contains text of the user's files.
      const forget = ({ id }: SessionRecord) => Effect.ignore(storage.remove(["session_diff", id]), { log: "Warn" })
      yield* Effect.forEach(removed, forget, { discard: true })
    }),

    addMessage: ({ info, parts }) =>
      Effect.all({ info: writer.updateMessage(info), parts: Effect.forEach(parts, writer.updatePart) }).pipe(
        db.withTransaction,
        Effect.orDie
      ),
    messages: ({ sessionID, limit }) =>
      limit ? Effect.map(messages.page({ sessionID, limit }), ({ items }) => items) : messages.all(sessionID),

    setTitle: ({ sessionID, title }) => edit(sessionID, (session) => ({ ...session, title })),
    setGeneratedTitle: ({ sessionID, title }) =>
      records.change(sessionID, (session) => (isDefaultTitle(session.title) ? { ...session, title } : session)),
    setArchived: ({ sessionID, time: archived }) =>
      edit(sessionID, (session) => {
        const { archived: _, ...time } = session.time
        return { ...session, time: { ...time, ...(archived !== undefined && { archived }) } }
      }),
    setWorkspace: ({ sessionID, ...next }) =>
      edit(sessionID, ({ workspaceID, ...session }) => ({ ...session, ...next })),
    setMetadata: ({ sessionID, metadata }) => edit(sessionID, (session) => ({ ...session, metadata })),
    setPermission: ({ sessionID, permission }) => edit(sessionID, (session) => ({ ...session, permission })),
    setRevert: ({ sessionID, ...next }) =>
      edit(sessionID, ({ revert, summary, ...session }) => ({ ...session, ...next })),
    clearRevert: (sessionID) => edit(sessionID, ({ revert, ...session }) => session),
    setShare: ({ sessionID, ...next }) =>
      records.change(sessionID, ({ share, ...session }) => ({ ...session, ...next })),
    setSummary: ({ sessionID, ...next }) =>
      records.change(sessionID, ({ summary, ...session }) => ({ ...session, ...next })),
    setAgentModel: ({ sessionID, ...next }) => records.change(sessionID, (session) => ({ ...session, ...next }))
  })
}
