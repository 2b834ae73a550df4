// Windows refuses to move or delete what another program looks into, as virus scanners do with every new file.

import { type PathLike } from "node:fs"
import { rename } from "node:fs/promises"
import { Effect, Schedule } from "effect"
import { innermost } from "#server/runtime/error/text.ts"

const refusals = new Set(["EACCES", "EBUSY", "ENOTEMPTY", "EPERM"])

/** Whether the system may allow it a moment later. */
export const isHeld = (error: Error, platform = process.platform) =>
  platform === "win32" && refusals.has((innermost(error) as NodeJS.ErrnoException).code ?? "")

/** Tries for two seconds. Then it fails as it did before. */
export const whenReleased = <A, E extends Error, R>(work: Effect.Effect<A, E, R>, platform = process.platform) =>
  Effect.retry(work, { while: (error) => isHeld(error, platform), schedule: Schedule.spaced("50 millis"), times: 40 })

/** Node's `rename` with that patience. */
export const move = (from: PathLike, to: PathLike) =>
  Effect.runPromise(whenReleased(Effect.tryPromise({ try: () => rename(from, to), catch: (error) => error as Error })))
