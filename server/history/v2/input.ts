// Reads the queue of stored prompts that the model hasn't seen yet.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import type { Prompt } from "#common/records/v2/prompt.ts"
import type { Delivery } from "#common/records/v2/session.ts"
import { parseWithAttachments } from "#server/runtime/event/attachment.ts"

export interface SessionInput {
  /** Also the identifier of the message that it becomes. */
  readonly id: string
  readonly sessionID: string
  readonly prompt: Prompt
  readonly delivery: Delivery
  /**
   * Gives the order in which waiting prompts are returned.
   */
  readonly admittedSeq: number
  readonly timeCreated: number
}

/**
 * A row as the database holds it. The prompt is serialized text, and fromRow turns it into an
 * object.
 */
interface Row {
  readonly id: string
  readonly session_id: string
  readonly prompt: string
  readonly delivery: Delivery
  readonly admitted_seq: number
  readonly time_created: number
}

export const SessionInput = {
  find: Effect.fn("SessionInput.find")(function* (db: SqlClient.SqlClient, id: string) {
    // An unknown identifier leaves `row` undefined, and that is the result.
    const [row] = yield* db<Row>`SELECT * FROM session_input WHERE id = ${id}`
    return row && (yield* fromRow(db, row))
  }, Effect.orDie),

  /** Returns the waiting prompts in the order of their arrival. */
  pending: Effect.fn("SessionInput.pending")(function* (db: SqlClient.SqlClient, sessionID: string) {
    // A prompt waits as long as it has no `promoted_seq`. Sorting by `admitted_seq` doesn't depend
    // on clocks, which could give two prompts the same time.
    const rows = yield* db<Row>`
      SELECT * FROM session_input WHERE session_id = ${sessionID} AND promoted_seq IS NULL ORDER BY admitted_seq`
    // Runs one row after another and keeps their order. If one prompt can't be parsed, the whole
    // read fails.
    return yield* Effect.forEach(rows, (row) => fromRow(db, row))
  }, Effect.orDie)
}

/**
 * The cast checks nothing: the stored text is taken to have the shape of a prompt.
 */
const fromRow = (db: SqlClient.SqlClient, row: Row) =>
  Effect.map(parseWithAttachments(db, row.prompt), (prompt): SessionInput => ({
    id: row.id,
    sessionID: row.session_id,
    prompt: prompt as Prompt,
    delivery: row.delivery,
    admittedSeq: row.admitted_seq,
    timeCreated: row.time_created
  }))
