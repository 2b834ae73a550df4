// Reads parts. Pictures and the changes to a long paper are as large as they are, and every step of a turn reads them
// again: they are kept in memory for as long as their rows stay the same, whoever else writes into the database.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import type { Part } from "#common/message.ts"
import { makeKnownParts } from "#server/history/message/known-parts.ts"
import { partFromRow, type PartRow } from "#server/history/message/row.ts"
import { makeSizeLimitedMap } from "#server/history/message/size-limited-map.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

/** In bytes, as stored. */
const largeSize = 64 * 1024
const maxKept = 64 * 1024 * 1024

interface Row extends Omit<PartRow, "data"> {
  readonly size: number
  readonly time_updated: number
  /** Left out when it is large. */
  readonly data: string | null
}

export const makePartReader = Effect.fnUntraced(function* (db: SqlClient.SqlClient, events: EventBus) {
  const openKnown = yield* makeKnownParts(db, events)
  const kept = makeSizeLimitedMap<{ readonly state: string; readonly part: Part }>(maxKept)

  const readLarge = Effect.fnUntraced(function* (row: Row) {
    const known = kept.get(row.id)
    if (known?.state === stateOf(row)) return known.part
    const [found] = yield* db<PartRow>`SELECT id, message_id, session_id, data FROM part WHERE id = ${row.id}`
    if (found === undefined) return undefined
    const part = partFromRow(found)
    kept.set(row.id, { state: stateOf(row), part }, row.size)
    return part
  })

  /** The parts of each of these messages, in the order of their identifiers. One query does, unless there are large ones. */
  return Effect.fnUntraced(function* (messageIDs: readonly string[]) {
    const known = yield* openKnown()
    const found = new Map(messageIDs.map((id) => [id, known.get(id)]))
    const unknown = messageIDs.filter((id) => found.get(id) === undefined)
    if (unknown.length === 0) return found
    const rows = yield* db<Row>`
      SELECT id, message_id, session_id, time_updated, octet_length(data) AS size,
        CASE WHEN octet_length(data) < ${largeSize} THEN data END AS data
      FROM part WHERE message_id IN (SELECT value FROM json_each(${JSON.stringify(unknown)})) ORDER BY message_id, id`
    const byMessage = Map.groupBy(rows, (row) => row.message_id)
    for (const messageID of unknown) {
      const own = byMessage.get(messageID) ?? []
      const parts: Part[] = []
      for (const { data, ...row } of own) {
        const part = data === null ? yield* readLarge({ ...row, data }) : partFromRow({ ...row, data })
        if (part !== undefined) parts.push(part)
      }
      found.set(messageID, parts)
      const size = own.reduce((sum, row) => sum + row.size, 0)
      if (own.every(({ data }) => data !== null)) known.keep(messageID, parts, size)
    }
    return found
  })
})

const stateOf = ({ time_updated, size }: Row) => `${time_updated} ${size}`
