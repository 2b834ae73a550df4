// Two servers may follow each other. What one of them hears back must not go round for ever.

import { Effect } from "effect"
import { type GlobalEvent } from "#common/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

const kept = 10_000

/** Tells whether this server has announced an event lately, whoever told it first. */
export const recentlyAnnounced = Effect.gen(function* () {
  const names = new Set<string>()
  const remember = ({ payload }: GlobalEvent) => {
    names.add(nameOf(payload))
    if (names.size > kept) for (const oldest of names) return void names.delete(oldest)
  }
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on(remember)),
    () => Effect.sync(() => GlobalBus.off(remember))
  )
  return ({ payload }: GlobalEvent) => names.has(nameOf(payload))
})

/** A durable event is told twice: to clients, and for copies. */
const nameOf = (payload: GlobalEvent["payload"]) =>
  "syncEvent" in payload ? `sync ${payload.syncEvent.id}` : `${payload.id ?? payload.type}`
