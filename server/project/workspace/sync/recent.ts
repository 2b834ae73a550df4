// If two servers are connected to each other, this prevents events from being forwarded back and forth endlessly.

import { Effect } from "effect"
import type { GlobalEvent } from "#common/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

/** At least this many of the newest events are remembered. */
const kept = 10_000

/** Returns a function that tells whether this server has published an event recently, whatever its origin. */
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

/** A durable event is published twice: for clients, and for synchronization. */
const nameOf = (payload: GlobalEvent["payload"]) =>
  "syncEvent" in payload ? `sync ${payload.syncEvent.id}` : `${payload.id ?? payload.type}`
