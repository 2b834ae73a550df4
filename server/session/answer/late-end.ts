// Ends an answer later if the disk was too full, or failed, when its end had to be stored. Otherwise it would look
// unfinished until the server restarts.

import { Cause, Clock, Effect, Schedule } from "effect"
import type { AssistantMessage } from "#common/records/message.ts"
import { NamedError } from "#common/records/named-error.ts"
import { storeAborted } from "#server/history/message/mark-aborted.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { diskFullMessage, storageFailureMessage } from "#server/runtime/file/disk-full.ts"

/** Returns a handler for a failure to store an answer's end. It retries in the background until the disk works. */
export const makeLateEnd = Effect.gen(function* () {
  const events = yield* EventV2Bridge
  const messages = yield* MessageV2
  const scope = yield* Effect.scope

  /** Reads the answer again, because the user may have deleted it to make room. */
  const end = Effect.fnUntraced(function* (
    { id, sessionID }: AssistantMessage,
    error: Required<AssistantMessage>["error"],
    endedAt: number
  ) {
    const { info, parts } = yield* messages.get({ sessionID, messageID: id })
    if (info.role !== "assistant") return
    yield* storeAborted(events, { info: { ...info, error }, parts }, endedAt, {})
  })

  return Effect.fnUntraced(function* (answer: AssistantMessage, failure: unknown) {
    const message = storageFailureMessage(failure)
    if (message === undefined) return
    const isDiskFull = diskFullMessage(failure) !== undefined
    const error = new NamedError.Unknown({ message, ...(isDiskFull && { isDiskFull }) }).toObject()
    yield* end(answer, error, yield* Clock.currentTimeMillis).pipe(
      Effect.sandbox,
      Effect.retry({
        schedule: Schedule.spaced("1 second"),
        while: (cause) => storageFailureMessage(Cause.squash(cause)) !== undefined
      }),
      Effect.ignore({ log: "Warn" }),
      Effect.interruptible,
      Effect.forkIn(scope)
    )
  })
})
