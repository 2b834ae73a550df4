// Two servers may follow each other. What one of them hears back must not go round for ever.

import { Effect } from "effect"
import type { GlobalEvent } from "#common/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

/** At least so many of the newest are remembered. */
const kept = 10_000

/** Tells whether this server has announced an event lately, whoever told it first. */
export const recentlyAnnounced = Effect.gen(function* () {
  let older = new Set<string>()
  let newer = new Set<string>()
  const remember = ({ payload }: GlobalEvent) => {
    newer.add(nameOf(payload))
    if (newer.size < kept) return
    older = newer
    newer = new Set()
  }
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on(remember)),
    () => Effect.sync(() => GlobalBus.off(remember))
  )
  return ({ payload }: GlobalEvent) => newer.has(nameOf(payload)) || older.has(nameOf(payload))
})

/** A durable event is told twice: to clients, and for copies. */
const nameOf = (payload: GlobalEvent["payload"]) =>
  "syncEvent" in payload ? `sync ${payload.syncEvent.id}` : `${payload.id ?? payload.type}`
