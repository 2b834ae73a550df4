// Waits for a condition that depends on events of the server.

import { Effect } from "effect"
import type { GlobalEvent } from "#common/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

/** Checks the condition at once, and again after each event that `concerns` selects. */
export const waitUntil = <E>(
  isReached: Effect.Effect<boolean, E>,
  concerns: (event: GlobalEvent) => boolean,
  timeoutMs: number
) =>
  Effect.scoped(
    Effect.gen(function* () {
      let news = Promise.withResolvers<void>()
      const hear = (event: GlobalEvent) => void (concerns(event) && news.resolve())
      // Subscribes before the first check, so that no event in between is missed.
      yield* Effect.acquireRelease(
        Effect.sync(() => GlobalBus.on(hear)),
        () => Effect.sync(() => GlobalBus.off(hear))
      )
      while (true) {
        news = Promise.withResolvers()
        if (yield* isReached) return
        yield* Effect.promise(() => news.promise)
      }
    })
  ).pipe(
    Effect.timeoutOrElse({
      duration: timeoutMs,
      orElse: () => Effect.fail(new Error("Timed out waiting for global event"))
    })
  )
