// Reads stored conversations: single messages, pages, and the messages that a model still needs.

import { Context, Effect, Layer, Schema } from "effect"
import { countNeededMessages, moveSummaryFirst } from "#common/compaction.ts"
import type { StoredMessage } from "#common/records/message.ts"
import { decodeCursor, encodeCursor } from "#server/history/cursor.ts"
import { captureLiveTexts } from "#server/history/live-text.ts"
import { isUnfinished, isWrittenElsewhere, markAborted, storeAborted } from "#server/history/message/mark-aborted.ts"
import { makePartReader } from "#server/history/message/part-reader.ts"
import { messageFromRow, type MessageRow } from "#server/history/message/row.ts"
import { Database } from "#server/runtime/database/database.ts"
import { NotFoundError, sessionNotFound } from "#server/runtime/error/not-found.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

interface MessagePage {
  /** Oldest first. */
  readonly items: readonly StoredMessage[]
  readonly more: boolean
  /** Points at the oldest message of the page; undefined if there are no older ones. */
  readonly cursor?: string
}

interface PageInput extends ReadOptions {
  readonly sessionID: string
  readonly limit: number
  readonly before?: string
}

interface ReadOptions {
  /** Leaves out the content of large files that aren't pictures. */
  readonly isBrief?: boolean
}

export class IdentifierTakenError extends Schema.TaggedError<IdentifierTakenError>()("IdentifierTakenError", {
  id: Schema.String
}) {
  override get message() {
    return `The identifier ${this.id} belongs to another message or part.`
  }
}

export class MessageV2 extends Context.Service<
  MessageV2,
  {
    /**
     * `before` is the cursor of the previous page. A malformed one is a defect, so check it with `decodeCursor` first.
     */
    readonly page: (input: PageInput) => Effect.Effect<MessagePage, NotFoundError>
    /** The whole conversation, oldest first. */
    readonly all: (sessionID: string) => Effect.Effect<readonly StoredMessage[], NotFoundError>
    readonly get: (
      input: ReadOptions & { readonly sessionID: string; readonly messageID: string }
    ) => Effect.Effect<StoredMessage, NotFoundError>
    /** Fails if an identifier that a client chose for a new message or one of its parts is taken. */
    readonly assertUnused: (input: {
      readonly messageID: string | undefined
      readonly partIDs: readonly string[]
    }) => Effect.Effect<void, IdentifierTakenError>
    /**
     * The conversation since the last message that matches, oldest first, or the whole if none does. Reads from its end,
     * and calls `isFirst` once for each message, the newest first.
     */
    readonly since: (
      sessionID: string,
      isFirst: (message: StoredMessage) => boolean
    ) => Effect.Effect<readonly StoredMessage[], NotFoundError>
    /** The conversation since its last completed compaction, beginning with the summary. */
    readonly filterCompacted: (sessionID: string) => Effect.Effect<readonly StoredMessage[]>
  }
>()("@kestrune/MessageV2") {
  static readonly layer = Layer.effect(MessageV2, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: MessageV2,
    layer: MessageV2.layer,
    dependencies: [Database.node, EventV2Bridge.node]
  })
}

type Row = MessageRow & { readonly server: string | null }
type WorkspaceColumn = { readonly workspace_id: string | null }

function* make() {
  const { db, servers } = yield* Database
  const events = yield* EventV2Bridge
  const readParts = yield* makePartReader(db, events)

  const hydrate = Effect.fnUntraced(function* (rows: readonly MessageRow[], { isBrief }: ReadOptions = {}) {
    const withLiveText = captureLiveTexts()
    const parts = yield* readParts(
      rows.map(({ id }) => id),
      isBrief
    )
    return rows.map((row) => ({
      info: messageFromRow(row),
      parts: (parts.get(row.id) ?? []).map((part) => withLiveText(part.id, part))
    }))
  })

  /** Ends answers whose server is gone, so that readers don't see them as still growing. */
  const withParts = Effect.fnUntraced(function* (rows: readonly Row[], options: ReadOptions) {
    const messages: StoredMessage[] = yield* hydrate(rows, options)
    for (const [index, { server }] of rows.entries()) {
      const message = messages[index]!
      if (server === servers.ownName || !isUnfinished(message)) continue
      if (server === null || !servers.isRunning(server)) messages[index] = yield* endCutOffAnswer(message)
    }
    return messages
  })

  /**
   * Reads the message again in the transaction, because it may have been completed meanwhile, or ended by another
   * reader.
   */
  const endCutOffAnswer = Effect.fnUntraced(
    function* (unfinished: StoredMessage) {
      const rows = yield* db<Row & WorkspaceColumn & { readonly directory: string; readonly ended: number }>`
        SELECT message.id, session_id, message.time_created, data, server, workspace_id, directory,
          coalesce((SELECT max(time_updated) FROM part WHERE message_id = message.id), message.time_updated) AS ended
        FROM message JOIN session ON session.id = session_id WHERE message.id = ${unfinished.info.id}`
      const [row] = rows
      const [message] = yield* hydrate(rows)
      if (row === undefined || message === undefined || isWrittenElsewhere(row)) return unfinished
      return yield* storeAborted(events, message, row.ended, { location: { directory: row.directory } })
    },
    db.withTransaction,
    // A conversation must be readable even if the disk is full.
    (work, seen) =>
      Effect.catchCause(work, (cause) =>
        Effect.as(Effect.logWarning("a cut-off answer could not be ended", { cause }), markAborted(seen, Date.now()))
      )
  )

  const page = Effect.fn("MessageV2.page")(
    function* ({ sessionID, limit, before, ...options }: PageInput) {
      const start = before === undefined ? { time: Number.MAX_SAFE_INTEGER, id: "" } : decodeCursor(before)
      if (start === undefined) return yield* Effect.die(new Error(`malformed cursor: ${before}`))
      const rows = yield* db<Row>`
        SELECT id, session_id, time_created, data, server FROM message
        WHERE session_id = ${sessionID} AND (time_created, id) < (${start.time}, ${start.id})
        ORDER BY time_created DESC, id DESC LIMIT ${limit + 1}`
      if (rows.length === 0) yield* assertSession(sessionID)

      const kept = rows.slice(0, limit).toReversed()
      const items = yield* withParts(kept, options)
      const oldest = rows.length > limit ? kept[0] : undefined
      if (oldest === undefined) return { items, more: false }
      return { items, more: true, cursor: encodeCursor({ id: oldest.id, time: oldest.time_created }) }
    },
    Effect.catchTag("SqlError", Effect.die)
  )

  const assertSession = Effect.fnUntraced(function* (sessionID: string) {
    const found = yield* db`SELECT 1 FROM session WHERE id = ${sessionID}`
    if (found.length === 0) return yield* sessionNotFound(sessionID)
  })

  /** Reads page by page from the newest message back, until `countNeeded` returns a number. */
  const readFromEnd = Effect.fnUntraced(function* (
    sessionID: string,
    countNeeded: (newestFirst: readonly StoredMessage[]) => number | undefined
  ) {
    const newestFirst: StoredMessage[] = []
    let before: string | undefined
    while (true) {
      const { items, cursor } = yield* page({ sessionID, limit: 50, ...(before !== undefined && { before }) })
      newestFirst.push(...items.toReversed())
      const count = countNeeded(newestFirst)
      if (count !== undefined || cursor === undefined) return newestFirst.slice(0, count).toReversed()
      before = cursor
      // Reading thousands of messages at once would block every other request.
      yield* Effect.yieldNow
    }
  })

  return MessageV2.of({
    page,
    all: (sessionID) => readFromEnd(sessionID, () => undefined),
    since: (sessionID, isFirst) =>
      Effect.suspend(() => {
        let checkedCount = 0
        return readFromEnd(sessionID, (newestFirst) => {
          while (checkedCount < newestFirst.length) if (isFirst(newestFirst[checkedCount++]!)) return checkedCount
          return undefined
        })
      }),
    get: Effect.fn("MessageV2.get")(
      function* ({ sessionID, messageID, ...options }) {
        const rows = yield* db<Row>`
          SELECT id, session_id, time_created, data, server FROM message WHERE id = ${messageID} AND session_id = ${sessionID}`
        const [message] = yield* withParts(rows, options)
        return message ?? (yield* new NotFoundError({ message: `Message not found: ${messageID}` }))
      },
      Effect.catchTag("SqlError", Effect.die)
    ),
    assertUnused: Effect.fn("MessageV2.assertUnused")(
      function* ({ messageID = "", partIDs }) {
        if (messageID === "" && partIDs.length === 0) return
        const [stored] = yield* db<{ id: string }>`
          SELECT id FROM message WHERE id = ${messageID}
          UNION ALL SELECT id FROM part WHERE id IN (SELECT value FROM json_each(${JSON.stringify(partIDs)}))`
        const id = stored?.id ?? partIDs.find((id, index) => partIDs.indexOf(id) < index)
        if (id !== undefined) return yield* new IdentifierTakenError({ id })
      },
      Effect.catchTag("SqlError", Effect.die)
    ),
    filterCompacted: Effect.fn("MessageV2.filterCompacted")(
      function* (sessionID) {
        return moveSummaryFirst(yield* readFromEnd(sessionID, countNeededMessages))
      },
      Effect.orElseSucceed(() => [])
    )
  })
}
