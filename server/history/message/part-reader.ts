// Reads the parts of messages. Every step of a turn reads the whole conversation again, so two caches keep what was read
// last: one the parts of whole messages, the other single large parts, such as pictures and the changes to a long paper.

import { Context, Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { Event } from "#common/records/event.ts"
import type { Part } from "#common/records/message.ts"
import { toBriefPart } from "#server/history/message/brief-part.ts"
import { partFromRow, type PartRow } from "#server/history/message/row.ts"
import { makeSizeLimitedMap } from "#server/history/message/size-limited-map.ts"
import { hasAttachments, restoreAttachments } from "#server/runtime/event/attachment.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

/** Sizes are in bytes, as stored. */
const largeSize = 64 * 1024
const maxKeptSize = 64 * 1024 * 1024
const maxKnownSize = 16 * 1024 * 1024

interface Row extends Omit<PartRow, "data"> {
  readonly size: number
  readonly time_updated: number
  /** Null if it is long. */
  readonly data: string | null
}

/** Large parts are read separately, unless cached. */
const isLarge = ({ data }: Row) => data === null || hasAttachments(data)

export const makePartReader = Effect.fnUntraced(function* (db: SqlClient.SqlClient, events: EventBus) {
  const openKnownParts = yield* makeKnownParts(db, events)
  const cache = makeSizeLimitedMap<{ readonly state: string; readonly part: Part }>(maxKeptSize)

  const readLarge = Effect.fnUntraced(function* (row: Row) {
    const cached = cache.get(row.id)
    if (cached?.state === stateOf(row)) return cached.part
    const [found] = yield* db<PartRow>`SELECT id, message_id, session_id, data FROM part WHERE id = ${row.id}`
    if (found === undefined) return undefined
    const part = yield* restoreAttachments(db, partFromRow(found))
    cache.set(row.id, { state: stateOf(row), part }, row.size + lengthOfFiles(part))
    return part
  })

  /** Doesn't read the content of files only to leave it out. */
  const readBrief = Effect.fnUntraced(function* (row: Row) {
    const stored = row.data === null ? undefined : toBriefPart(partFromRow(row as PartRow))
    if (stored !== undefined && !hasAttachments(JSON.stringify(stored))) return stored
    const part = yield* readLarge(row)
    return part && toBriefPart(part)
  })

  /**
   * Returns the parts of each message, ordered by identifier. Uses a single query unless some parts are large. A brief
   * read returns large files without their content, except for pictures.
   */
  return Effect.fnUntraced(function* (messageIDs: readonly string[], isBrief = false) {
    const knownParts = yield* openKnownParts()
    const found = new Map(messageIDs.map((id) => [id, knownParts.get(id)]))
    const uncachedIDs = messageIDs.filter((id) => found.get(id) === undefined)
    if (uncachedIDs.length === 0) return found
    const rows = yield* db<Row>`
      SELECT id, message_id, session_id, time_updated, octet_length(data) AS size,
        CASE WHEN octet_length(data) < ${largeSize} THEN data END AS data
      FROM part WHERE message_id IN (SELECT value FROM json_each(${JSON.stringify(uncachedIDs)})) ORDER BY message_id, id`
    const byMessage = Map.groupBy(rows, (row) => row.message_id)
    for (const messageID of uncachedIDs) {
      const messageRows = byMessage.get(messageID) ?? []
      const parts: Part[] = []
      for (const row of messageRows) {
        const part = isLarge(row) ? yield* isBrief ? readBrief(row) : readLarge(row) : partFromRow(row as PartRow)
        if (part !== undefined) parts.push(part)
      }
      found.set(messageID, parts)
      const size = messageRows.reduce((sum, row) => sum + row.size, 0)
      if (!messageRows.some(isLarge)) knownParts.keep(messageID, parts, size)
    }
    return found
  })
})

/** Texts with references to attachments are short, and always of the same length. */
const stateOf = ({ time_updated, size, data }: Row) => data ?? `${time_updated} ${size}`

function lengthOfFiles(part: Part) {
  const isCompleted = part.type === "tool" && part.state.status === "completed"
  const files = part.type === "file" ? [part] : isCompleted ? (part.state.attachments ?? []) : []
  return files.reduce((sum, { url }) => sum + url.length, 0)
}

export const makeKnownParts = Effect.fnUntraced(function* (db: SqlClient.SqlClient, events: EventBus) {
  const partsByMessage = makeSizeLimitedMap<readonly Part[]>(maxKnownSize)
  /** SQLite's counter for commits by other connections, such as those of other servers. */
  let version: number | undefined
  let changes = 0

  const forget = (messageID: string) => {
    changes++
    partsByMessage.remove(messageID)
  }
  // Growing text is stored without an event. Readers get its latest state from memory anyway.
  yield* events.project(Event.MessageUpdated, ({ data }) => Effect.sync(() => forget(data.info.id)))
  yield* events.project(Event.MessageRemoved, ({ data }) => Effect.sync(() => forget(data.messageID)))
  yield* events.project(Event.PartUpdated, ({ data }) => Effect.sync(() => forget(data.part.messageID)))
  yield* events.project(Event.PartRemoved, ({ data }) => Effect.sync(() => forget(data.messageID)))

  /** Call this before reading the missing parts. */
  return Effect.fnUntraced(function* () {
    const [row] = yield* db<{ data_version: number }>`PRAGMA data_version`
    if (row?.data_version !== version) {
      changes++
      partsByMessage.clear()
      version = row?.data_version
    }
    const changesAtOpen = changes
    // A read inside a transaction may see changes that are rolled back later.
    const isInTransaction = Context.getOrUndefined(yield* Effect.context(), db.transactionService) !== undefined

    return {
      get: partsByMessage.get,
      /** Caches the parts, unless something has changed since the cache was opened. */
      keep: (messageID: string, parts: readonly Part[], size: number) => {
        if (!isInTransaction && changes === changesAtOpen) partsByMessage.set(messageID, parts, size)
      }
    }
  })
})
