// Reads the stored events of an aggregate, and compares them with copies from other servers.

import { isDeepStrictEqual } from "node:util"
import { Effect, Option, Stream } from "effect"
import type { SqlClient, SqlError } from "effect/sql"
import { detachAttachments, parseWithAttachments } from "#server/runtime/event/attachment.ts"
import type { PublishedEvent, SerializedEvent } from "#server/runtime/event/envelope.ts"
import { codecOf, definitionOf, type DurableDefinition, durableEvents } from "#server/runtime/event/registry.ts"

/** The sequence number of the aggregate's last event, or -1 if it has none. */
export const latestSequence = (db: SqlClient.SqlClient, aggregateID: string) =>
  Effect.map(
    Effect.orDie(db<{ seq: number }>`SELECT seq FROM event_sequence WHERE aggregate_id = ${aggregateID}`),
    ([row]) => row?.seq ?? -1
  )

interface Page {
  readonly aggregateID: string
  /** The last sequence number that the reader has. */
  readonly after?: number
  /** The last sequence number to read. */
  readonly upTo?: number
  readonly limit: number
  /** Events of other types are skipped. */
  readonly manifest: ReadonlyMap<string, DurableDefinition>
}

/** Reads a page of events in order. */
export const readAggregate = Effect.fn("EventV2.readAggregate")(function* (
  db: SqlClient.SqlClient,
  { aggregateID, after = -1, upTo = Number.MAX_SAFE_INTEGER, limit, manifest }: Page
) {
  const rows = yield* db<{ id: string; seq: number; type: string; data: string }>`
    SELECT id, seq, type, data FROM event
    WHERE aggregate_id = ${aggregateID} AND seq > ${after} AND seq <= ${upTo} AND ${db.in("type", [...manifest.keys()])}
    ORDER BY seq LIMIT ${limit + 1}`
  const events = yield* Effect.forEach(rows.slice(0, limit), (row) =>
    Effect.map(parseWithAttachments(db, row.data), (data) => decodeSerializedEvent({ ...row, aggregateID, data }))
  )
  return { events, hasMore: rows.length > limit }
}, Effect.orDie)

function decodeSerializedEvent({ id, aggregateID, seq, type, data }: SerializedEvent): PublishedEvent {
  const definition = definitionOf(type)
  const { version } = definition.durable
  return { id, type: definition.type, durable: { aggregateID, seq, version }, data: codecOf(definition).decode(data) }
}

/** A larger page would block other work for too long. */
const pageLength = 500

/** Streams the stored events after a sequence number, and then new ones at each of the `signals`. */
export function followAggregate(
  db: SqlClient.SqlClient,
  { aggregateID, after = -1 }: Pick<Page, "aggregateID" | "after">,
  signals: Stream.Stream<unknown>
): Stream.Stream<PublishedEvent> {
  const newEvents = Stream.paginate(undefined, () =>
    Effect.map(
      readAggregate(db, { aggregateID, after, limit: pageLength, manifest: durableEvents }),
      ({ events, hasMore }) => {
        after = events.at(-1)?.durable?.seq ?? after
        return [events, hasMore ? Option.some(undefined) : Option.none()] as const
      }
    )
  )
  return Stream.flatMap(Stream.concat(Stream.make(undefined), signals), () => newEvents)
}

/** Compares a copy of another server's event with the stored ones: it is the next one, stored already, or refused. */
export const judgeCopy = Effect.fnUntraced(function* (
  db: SqlClient.SqlClient,
  { id, aggregateID, seq, type, ownerID, strictOwner }: SerializedEvent & Ownership,
  json: string
): Effect.fn.Return<"next" | "known" | { readonly refusal: string }, SqlError.SqlError> {
  const [row] = yield* db<{ seq: number; owner_id: string | null }>`
    SELECT seq, owner_id FROM event_sequence WHERE aggregate_id = ${aggregateID}`
  const latest = row?.seq ?? -1
  const owner = row?.owner_id ?? undefined
  if (strictOwner && owner !== undefined && owner !== ownerID) {
    const refusal = `Replay owner mismatch for aggregate ${aggregateID}: expected ${owner}, got ${ownerID ?? "none"}`
    return { refusal }
  }
  if (seq <= latest) {
    const [stored] = yield* db<{ id: string; type: string; data: string }>`
      SELECT id, type, data FROM event WHERE aggregate_id = ${aggregateID} AND seq = ${seq}`
    // Earlier versions stored attachments inside the data.
    const isSame =
      stored?.id === id &&
      stored.type === type &&
      isDeepStrictEqual(detachAttachments(JSON.parse(stored.data)).detached, JSON.parse(json))
    if (!isSame) return { refusal: `Replay diverged at aggregate ${aggregateID} sequence ${seq}` }
    if (ownerID !== undefined && owner === undefined) {
      yield* db`UPDATE event_sequence SET owner_id = ${ownerID} WHERE aggregate_id = ${aggregateID}`
    }
    return "known"
  }
  if (owner !== undefined && owner !== ownerID) return "known"
  return seq === latest + 1
    ? "next"
    : { refusal: `Sequence mismatch for aggregate ${aggregateID}: expected ${latest + 1}, got ${seq}` }
})

interface Ownership {
  readonly ownerID?: string
  readonly strictOwner?: boolean
}

/** Returns an error message if an event with this id is stored already. */
export const findDuplicate = (db: SqlClient.SqlClient, id: string) =>
  Effect.map(
    db<{ aggregate_id: string; seq: number }>`SELECT aggregate_id, seq FROM event WHERE id = ${id}`,
    ([row]) => row && `Event ${id} already exists at aggregate ${row.aggregate_id} sequence ${row.seq}`
  )
