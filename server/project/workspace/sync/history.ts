// Transfers the stored events of a server to another one, as a JSON array with one event per line. There may be
// gigabytes of them, so neither side holds more than a few in memory.

import { Effect, Option, Stream } from "effect"
import type { SqlClient } from "effect/sql"
import type { HistoryEvent } from "#common/records/workspace.ts"
import { hasAttachments, parseWithAttachments } from "#server/runtime/event/attachment.ts"
import type { SerializedEvent } from "#server/runtime/event/envelope.ts"

/** The last sequence number that the other server has of each aggregate. */
export type KnownEvents = Readonly<Record<string, number>>

/** A single event may contain a PDF. */
const pageLength = 20

/**
 * Returns all events that the other server lacks, ordered by sequence number. If a project is given, conversations that
 * are new to the other server are restricted to it.
 */
export const unknownEvents = (
  db: SqlClient.SqlClient,
  known: KnownEvents,
  projectID: string | null = null
): Stream.Stream<string> =>
  Stream.unwrap(
    Effect.gen(function* () {
      const [found] = yield* db<{ rows: string }>`
        WITH known AS MATERIALIZED (SELECT key, value FROM json_each(${JSON.stringify(known)}))
        SELECT json_group_array(event.rowid ORDER BY event.seq, event.rowid) AS rows
        FROM event_sequence AS aggregate LEFT JOIN known ON key = aggregate.aggregate_id
        JOIN event ON event.aggregate_id = aggregate.aggregate_id AND event.seq > coalesce(value, -1)
        WHERE aggregate.seq > coalesce(value, -1) AND (
          key IS NOT NULL OR ${projectID} IS NULL
          OR ${projectID} = (SELECT project_id FROM session WHERE id = aggregate.aggregate_id)
        ) AND aggregate.aggregate_id NOT IN (SELECT id FROM session WHERE copied_by IS NOT NULL)`
      const rows = JSON.parse(found!.rows) as readonly number[]
      const pages = Stream.paginate(0, (at) =>
        Effect.map(Effect.orDie(readPage(db, rows.slice(at, at + pageLength))), (page) => {
          const next = at + pageLength
          return [[page], next < rows.length ? Option.some(next) : Option.none()] as const
        })
      )
      return Stream.make("[\n").pipe(Stream.concat(Stream.intersperse(pages, ",\n")), Stream.concat(Stream.make("\n]")))
    }).pipe(Effect.orDie)
  )

/** The data is copied as text, and parsed only if attachments have to be added. */
const readPage = Effect.fnUntraced(function* (db: SqlClient.SqlClient, rows: readonly number[]) {
  const events = yield* db<{ head: string; data: string }>`
    SELECT json_object('id', event.id, 'aggregate_id', aggregate_id, 'seq', seq, 'type', event.type) AS head, data
    FROM json_each(${JSON.stringify(rows)}) AS page JOIN event ON event.rowid = page.value ORDER BY page.key`
  const lines = yield* Effect.forEach(events, ({ head, data }) => {
    const completeData = hasAttachments(data)
      ? Effect.map(parseWithAttachments(db, data), JSON.stringify)
      : Effect.succeed(data)
    return Effect.map(completeData, (data) => `${head.slice(0, -1)},"data":${data}}`)
  })
  return lines.join(",\n")
})

/** Parses the events of a response. Fails if the response is truncated. */
export async function* readHistory({ body }: Response): AsyncGenerator<SerializedEvent, void> {
  let isComplete = false
  for await (const line of linesOf(body!)) {
    const text = line.trim()
    if (text === "") continue
    isComplete = text.endsWith("]")
    if (text.startsWith("[{")) return yield* (JSON.parse(text) as readonly HistoryEvent[]).map(toSerialized)
    if (text.startsWith("{")) yield toSerialized(JSON.parse(text.replace(/,$/, "")))
  }
  if (!isComplete) throw new Error("The history has ended early")
}

const toSerialized = ({ aggregate_id: aggregateID, ...event }: HistoryEvent): SerializedEvent => ({
  ...event,
  aggregateID
})

async function* linesOf(body: ReadableStream<Uint8Array>) {
  let unfinished: string[] = []
  for await (const text of body.pipeThrough(new TextDecoderStream())) {
    const [end = "", ...nextLines] = text.split("\n")
    unfinished.push(end)
    for (const line of nextLines) {
      yield unfinished.join("")
      unfinished = [line]
    }
  }
  yield unfinished.join("")
}
