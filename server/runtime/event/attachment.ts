// Stores the bytes of long attachments once, beside the events. An event and the rows that its projectors write contain
// a reference in their place: a data URL that ends with the hash of the bytes.

import { createHash } from "node:crypto"
import { Effect } from "effect"
import type { SqlClient, SqlError } from "effect/sql"
import { LONG_DATA_URL_LENGTH } from "#common/limits.ts"

const encoding = ";base64,"
/** "#" isn't a base64 digit, so no data URL looks like a reference. */
const referenceMark = `${encoding}#`
const reference = /^(data:[^,]*;base64,)#([\da-f]{64})$/

/** Whether the JSON text may contain references. */
export const hasAttachments = (json: string) => json.includes(referenceMark)

/** Replaces the bytes of long data URLs by references. */
export function detachAttachments<Value>(value: Value) {
  const attachments = new Map<string, Uint8Array>()
  const detached = mapTexts(value, (text) => {
    if (text.length < LONG_DATA_URL_LENGTH || !text.startsWith("data:")) return text
    const start = text.indexOf(encoding) + encoding.length
    if (start < encoding.length) return text
    const digits = text.slice(start)
    const bytes = Buffer.from(digits, "base64")
    // Other ways to write the same bytes couldn't be restored.
    if (bytes.toString("base64") !== digits) return text
    const id = createHash("sha256").update(bytes).digest("hex")
    attachments.set(id, bytes)
    return `${text.slice(0, start)}#${id}`
  })
  return { detached, attachments }
}

/** Call this before the event is stored: a trigger then notes that it needs them. */
export const storeAttachments = Effect.fnUntraced(function* (
  db: SqlClient.SqlClient,
  attachments: ReadonlyMap<string, Uint8Array>
) {
  for (const [id, bytes] of attachments) {
    const [known] = yield* db`SELECT 1 FROM attachment WHERE id = ${id}`
    if (known === undefined) yield* db`INSERT INTO attachment (id, bytes) VALUES (${id}, ${bytes})`
  }
})

/** Parses the stored data of an event, and adds the attachments. */
export const parseWithAttachments = (
  db: SqlClient.SqlClient,
  json: string
): Effect.Effect<unknown, SqlError.SqlError> =>
  hasAttachments(json) ? restoreAttachments(db, JSON.parse(json)) : Effect.sync(() => JSON.parse(json))

/** Replaces references by the data URLs that they stand for. */
export const restoreAttachments = Effect.fnUntraced(function* <Value>(db: SqlClient.SqlClient, value: Value) {
  const ids = new Set<string>()
  mapTexts(value, (text) => {
    const id = reference.exec(text)?.[2]
    if (id !== undefined) ids.add(id)
    return text
  })
  if (ids.size === 0) return value
  const found = new Map<string, string>()
  for (const id of ids) {
    const [row] = yield* db<{ bytes: Uint8Array }>`SELECT bytes FROM attachment WHERE id = ${id}`
    if (row !== undefined) found.set(id, encodeBase64(row.bytes))
    // This takes long for a scan, so other requests get their turn.
    yield* Effect.yieldNow
  }
  return mapTexts(value, (text) => {
    const [, head, id = ""] = reference.exec(text) ?? []
    const digits = found.get(id)
    return digits === undefined ? text : `${head}${digits}`
  })
})

/** Deletes the events of an aggregate, and the attachments that no other one has. */
export const deleteEvents = Effect.fnUntraced(function* (db: SqlClient.SqlClient, aggregateID: string) {
  yield* db`DELETE FROM event WHERE aggregate_id = ${aggregateID}`
  const used = yield* db<{ id: string }>`
    DELETE FROM attachment_use WHERE aggregate_id = ${aggregateID} RETURNING attachment_id AS id`
  for (const { id } of used) {
    yield* db`
      DELETE FROM attachment WHERE id = ${id}
        AND NOT EXISTS (SELECT 1 FROM attachment_use WHERE attachment_id = ${id})`
  }
})

const encodeBase64 = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  Buffer.from(buffer, byteOffset, byteLength).toString("base64")

/** Changes the texts in JSON data. Returns the same object if none has changed. */
function mapTexts<Value>(value: Value, change: (text: string) => string): Value
function mapTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === "string") return change(value)
  if (typeof value !== "object" || value === null) return value
  const members = Object.entries(value)
  const changed = members.map(([name, member]) => [name, mapTexts(member, change)] as const)
  if (changed.every(([, member], index) => member === members[index]![1])) return value
  return Array.isArray(value) ? changed.map(([, member]) => member) : Object.fromEntries(changed)
}
