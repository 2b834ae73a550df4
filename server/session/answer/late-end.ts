// A full disk may not even take the end of an answer, which would then seem to run for as long as this server does.

import { Cause, Clock, Effect, Schedule } from "effect"
import type { AssistantMessage } from "#common/message.ts"
import { NamedError } from "#common/named-error.ts"
import { settle } from "#server/history/message/cut-off.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"

/** Gives the handler of a failure to store an answer's end: it ends the answer as soon as there is room again. */
export const makeLateEnd = Effect.gen(function* () {
  const events = yield* EventV2Bridge
  const messages = yield* MessageV2
  const scope = yield* Effect.scope

  /** Read anew, since the user may have removed it to make room. */
  const end = Effect.fnUntraced(function* ({ id, sessionID }: AssistantMessage, reason: string, endedAt: number) {
    const { info, parts } = yield* messages.get({ sessionID, messageID: id })
    if (info.role !== "assistant") return
    const error = new NamedError.Unknown({ message: reason }).toObject()
    yield* settle(events, { info: { ...info, error }, parts }, endedAt, {})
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
