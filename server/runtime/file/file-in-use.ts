import { Effect, Schedule } from "effect"
import * as files from "#common/node/file-in-use.ts"
import { rootCause } from "#server/runtime/error/text.ts"

/** Whether another program is using the file on Windows, so that a retry may succeed. */
export const isFileInUse = (error: Error, platform = process.platform) => files.isFileInUse(rootCause(error), platform)

/** Retries for two seconds while another program is using the file on Windows. */
export const retryWhileInUse = <A, E extends Error, R>(work: Effect.Effect<A, E, R>, platform = process.platform) =>
  Effect.retry(work, {
    while: (error) => isFileInUse(error, platform),
    schedule: Schedule.upTo(Schedule.spaced("50 millis"), { duration: "2 seconds" })
  })
