import { Effect, Schedule } from "effect"
import * as held from "#common/held.ts"
import { innermost } from "#server/runtime/error/text.ts"

/** Whether another program is using the file on Windows, so that a retry may succeed. */
export const isHeld = (error: Error, platform = process.platform) => held.isHeld(innermost(error), platform)

/** Retries for two seconds while another program is using the file on Windows. */
export const whenReleased = <A, E extends Error, R>(work: Effect.Effect<A, E, R>, platform = process.platform) =>
  Effect.retry(work, { while: (error) => isHeld(error, platform), schedule: Schedule.spaced("50 millis"), times: 40 })
