// Ends an answer later if the disk was too full to store its end. Otherwise it would look unfinished until the server
// restarts.

import { Cause, Clock, Effect, Schedule } from "effect"
import type { AssistantMessage } from "#common/records/message.ts"
import { NamedError } from "#common/records/named-error.ts"
import { storeAborted } from "#server/history/message/mark-aborted.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"

/** Returns a handler for a failure to store an answer's end. It retries in the background until there is room. */
export const makeLateEnd = Effect.gen(function* () {
  const events = yield* EventV2Bridge
  const messages = yield* MessageV2
  const scope = yield* Effect.scope

  /** Reads the answer again, because the user may have deleted it to make room. */
  const end = Effect.fnUntraced(function* ({ id, sessionID }: AssistantMessage, reason: string, endedAt: number) {
    const { info, parts } = yield* messages.get({ sessionID, messageID: id })
    if (info.role !== "assistant") return
    const error = new NamedError.Unknown({ message: reason, isDiskFull: true }).toObject()
    yield* storeAborted(events, { info: { ...info, error }, parts }, endedAt, {})
  })

  return Effect.fnUntraced(function* (answer: AssistantMessage, failure: unknown) {
    const reason = diskFullMessage(failure)
    if (reason === undefined) return
    yield* end(answer, reason, yield* Clock.currentTimeMillis).pipe(
      Effect.sandbox,
      Effect.retry({
        schedule: Schedule.spaced("1 second"),
        while: (cause) => diskFullMessage(Cause.squash(cause)) !== undefined
      }),
      Effect.ignore({ log: "Warn" }),
      Effect.interruptible,
      Effect.forkIn(scope)
    )
  })
})
