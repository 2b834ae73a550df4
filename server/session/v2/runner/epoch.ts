// Describes the model's environment. The text at the beginning of a conversation stays as it was first written, so that
// providers find it in their prompt cache. Changes are sent as messages, until a summary gives an occasion to write the
// text again.

import { Effect, Schema } from "effect"
import type { SqlClient } from "effect/sql"
import { generateID } from "#common/identifier.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import { type Generation, SystemContext } from "#server/config/v2/context/context.ts"
import type { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { latestSequence } from "#server/runtime/event/stored.ts"

class ContextSnapshotDecodeError extends Schema.TaggedError<ContextSnapshotDecodeError>()(
  "SessionContextEpoch.SnapshotDecodeError",
  { sessionID: Schema.String, details: Schema.String }
) {
  override get message() {
    return `The stored context of the session cannot be read: ${this.details}`
  }
}

interface Epoch {
  readonly baseline: string
  /** The sequence number of the event after which changes of the context are sent as messages. */
  readonly baselineSeq: number
}

interface Row {
  readonly baseline: string
  readonly snapshot: string
  readonly baseline_seq: number
}

interface Preparation {
  readonly db: SqlClient.SqlClient
  readonly sessionID: string
  readonly announce: ReturnType<typeof makeSessionPublisher>
  /** Reads the context as it is now. */
  readonly load: Effect.Effect<SystemContext>
}

/** Returns the context for the next step, and publishes what has changed in it. */
const prepareOnce = Effect.fn("SessionContextEpoch.prepare")(function* (input: Preparation) {
  const { db, sessionID, announce, load } = input
  const [context, row, summarySeq] = yield* Effect.all([load, findEpoch(db, sessionID), latestSummary(db, sessionID)], {
    concurrency: "unbounded"
  })
  if (row === undefined) {
    return yield* storeEpoch(
      db,
      sessionID,
      yield* latestSequence(db, sessionID),
      yield* SystemContext.initialize(context)
    )
  }
  const stored = { baseline: row.baseline, baselineSeq: row.baseline_seq }
  const snapshot = yield* Effect.mapError(
    Schema.decodeUnknownEffect(Schema.fromJsonString(SystemContext.Snapshot))(row.snapshot),
    ({ message: details }) => new ContextSnapshotDecodeError({ sessionID, details })
  )

  const isReplaced = summarySeq > row.baseline_seq
  const outcome = yield* isReplaced ? SystemContext.replace(context) : SystemContext.reconcile(context, snapshot)
  if (outcome._tag === "ReplacementReady") {
    const seq = isReplaced ? summarySeq : yield* latestSequence(db, sessionID)
    return yield* storeEpoch(db, sessionID, seq, outcome.generation)
  }
  if (outcome._tag === "Updated") {
    const json = JSON.stringify(outcome.snapshot)
    // In the transaction of the event: after a crash between them, the model would get the change twice, or never.
    const storeSnapshot = db`UPDATE session_context_epoch SET snapshot = ${json} WHERE session_id = ${sessionID}`
    const update = { messageID: generateID("message"), text: outcome.text }
    yield* announce(SessionEvent.ContextUpdated, update, { commit: () => Effect.asVoid(Effect.orDie(storeSnapshot)) })
  }
  return stored
})

/** Begins anew if the stored context can't be read, for example after an update of this program. */
export const prepareEpoch = (input: Preparation) =>
  Effect.catchTag(prepareOnce(input), "SessionContextEpoch.SnapshotDecodeError", (error) =>
    Effect.logWarning("the context of a session is told anew", {
      sessionID: input.sessionID,
      reason: error.message
    }).pipe(Effect.andThen(deleteEpoch(input)), Effect.andThen(prepareOnce(input)))
  )

const deleteEpoch = ({ db, sessionID }: Preparation) =>
  db`DELETE FROM session_context_epoch WHERE session_id = ${sessionID}`.pipe(db.withTransaction, Effect.orDie)

const findEpoch = (db: SqlClient.SqlClient, sessionID: string) =>
  Effect.map(Effect.orDie(db<Row>`SELECT * FROM session_context_epoch WHERE session_id = ${sessionID}`), ([row]) => row)

/** Returns the sequence number of the latest summary, or -1 if there is none. */
const latestSummary = (db: SqlClient.SqlClient, sessionID: string) =>
  Effect.map(
    Effect.orDie(db<{ seq: number | null }>`
      SELECT max(seq) AS seq FROM session_message WHERE session_id = ${sessionID} AND type = 'compaction'`),
    ([row]) => row?.seq ?? -1
  )

function storeEpoch(
  db: SqlClient.SqlClient,
  sessionID: string,
  baselineSeq: number,
  { baseline, snapshot }: Generation
) {
  const row = {
    session_id: sessionID,
    baseline,
    snapshot: JSON.stringify(snapshot),
    baseline_seq: baselineSeq
  }
  return db`INSERT OR REPLACE INTO session_context_epoch ${db.insert(row)}`.pipe(
    db.withTransaction,
    Effect.orDie,
    Effect.as({ baseline, baselineSeq } satisfies Epoch)
  )
}
