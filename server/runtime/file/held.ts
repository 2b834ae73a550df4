import { Effect, Schedule } from "effect"
import * as held from "#common/held.ts"
import { innermost } from "#server/runtime/error/text.ts"

/** Whether Windows may allow it a moment later. */
export const isHeld = (error: Error, platform = process.platform) => held.isHeld(innermost(error), platform)

/** Tries for two seconds. Then it fails as it did before. */
export const whenReleased = <A, E extends Error, R>(work: Effect.Effect<A, E, R>, platform = process.platform) =>
  Effect.retry(work, { while: (error) => isHeld(error, platform), schedule: Schedule.spaced("50 millis"), times: 40 })
