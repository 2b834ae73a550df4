// Reads the stored events of a conversation, for clients that have missed them.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { versionedType } from "#common/records/event.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import { durableEvents } from "#server/runtime/event/registry.ts"
import { readAggregate } from "#server/runtime/event/stored.ts"

/** These events store text that clients have already received. */
export const isInternalEvent = (type: string) => /^session\.next\.\w+\.kept$/.test(type)

const { StepStarted, TextStarted, ReasoningStarted } = SessionEvent
const startEvents = new Map(
  [StepStarted, TextStarted, ReasoningStarted].map((event) => [versionedType(event.type, event.durable.version), event])
)
const [stepStarted] = startEvents.keys()

export interface EventPage {
  readonly sessionID: string
  /** The sequence number of the last event that the client has. */
  readonly after?: number
  readonly limit: number
}

/**
 * Returns a page of events, and the beginnings of the step and the texts that the client has already seen of an
 * unfinished answer: later events name a text by its position.
 */
export const readEvents = Effect.fn("SessionHistory.readEvents")(function* (
  db: SqlClient.SqlClient,
  { sessionID: aggregateID, after = -1, limit }: EventPage
) {
  const manifest = new Map([...durableEvents].filter(([, { type }]) => !isInternalEvent(type)))
  const page = yield* readAggregate(db, { aggregateID, after, limit, manifest })
  const [lastStep] = yield* db<{ seq: number }>`
    SELECT seq FROM event WHERE aggregate_id = ${aggregateID} AND type = ${stepStarted} AND seq <= ${after}
    ORDER BY seq DESC LIMIT 1`
  if (lastStep === undefined) return { ...page, begun: [] }
  const begunQuery = {
    aggregateID,
    after: lastStep.seq - 1,
    upTo: after,
    limit: after - lastStep.seq + 1,
    manifest: startEvents
  }
  return { ...page, begun: (yield* readAggregate(db, begunQuery)).events }
}, Effect.orDie)
