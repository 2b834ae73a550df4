// Requests to the terminal interface of an open folder, which takes them one by one and answers them.

import { Deferred, Effect, Queue } from "effect"
import type { JsonRecord } from "#common/json.ts"

interface Asked {
  readonly request: JsonRecord
  readonly answer: Deferred.Deferred<JsonRecord>
}

/** What still waits is given up with the scope. */
export const makeTuiControl = Effect.gen(function* () {
  const waiting = yield* Effect.acquireRelease(Queue.unbounded<Asked>(), Queue.shutdown)
  /** Taken by the interface, and not answered yet. */
  let taken: Asked | undefined
  yield* Effect.addFinalizer(() => (taken === undefined ? Effect.void : Deferred.interrupt(taken.answer)))

  const take = Effect.uninterruptibleMask((restore) =>
    Effect.map(restore(Queue.take(waiting)), (asked) => (taken = asked))
  )

  return {
    ask: Effect.fnUntraced(function* (request: JsonRecord) {
      const answer = yield* Deferred.make<JsonRecord>()
      yield* Queue.offer(waiting, { request, answer })
      // Nobody is asked for someone who has left.
      return yield* Effect.onInterrupt(Deferred.await(answer), () => Deferred.interrupt(answer))
    }),
    /** An interface that asks again without an answer has lost the request, and gets it once more. */
    next: Effect.gen(function* () {
      let asked = taken
      while (asked === undefined || (yield* Deferred.isDone(asked.answer))) asked = yield* take
      return asked.request
    }),
    /** Whether somebody has waited for the answer. */
    respond: (answer: JsonRecord) =>
      Effect.suspend(() => {
        const asked = taken
        taken = undefined
        return asked === undefined ? Effect.succeed(false) : Deferred.succeed(asked.answer, answer)
      })
  }
})
