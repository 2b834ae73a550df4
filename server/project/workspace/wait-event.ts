// Waits for something that the server announces.

import { Effect } from "effect"
import { type GlobalEvent } from "#common/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

/** The first event that `accepts` takes, from the moment on at which this is run. */
export const waitEvent = (accepts: (event: GlobalEvent) => boolean, timeoutMs: number) =>
  Effect.callback<GlobalEvent, Error>((resume) => {
    const settle = (outcome: Effect.Effect<GlobalEvent, Error>) => {
      stop()
      resume(outcome)
    }
    const hear = (event: GlobalEvent) => {
      try {
        if (accepts(event)) settle(Effect.succeed(event))
      } catch (error) {
        settle(Effect.fail(error as Error))
      }
    }
    const stop = () => {
      clearTimeout(timer)
      GlobalBus.off(hear)
    }
    const timer = setTimeout(() => settle(Effect.fail(new Error("Timed out waiting for global event"))), timeoutMs)
    GlobalBus.on(hear)
    return Effect.sync(stop)
  })
