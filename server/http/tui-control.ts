// A queue of requests to the terminal interface of an open folder, which fetches and answers them one by one.

import { Deferred, Effect, Queue } from "effect"
import type { JsonRecord } from "#common/json.ts"

interface PendingRequest {
  readonly request: JsonRecord
  readonly answer: Deferred.Deferred<JsonRecord>
}

/** Waiting requests are cancelled when the scope closes. */
export const makeTuiControl = Effect.gen(function* () {
  const waitingRequests = yield* Effect.acquireRelease(Queue.unbounded<PendingRequest>(), Queue.shutdown)
  /** The request that the interface has fetched but not answered. */
  let currentRequest: PendingRequest | undefined
  yield* Effect.addFinalizer(() =>
    currentRequest === undefined ? Effect.void : Deferred.interrupt(currentRequest.answer)
  )

  const takeRequest = Effect.uninterruptibleMask((restore) =>
    Effect.map(restore(Queue.take(waitingRequests)), (pending) => (currentRequest = pending))
  )

  return {
    ask: Effect.fnUntraced(function* (request: JsonRecord) {
      const answer = yield* Deferred.make<JsonRecord>()
      yield* Queue.offer(waitingRequests, { request, answer })
      // If the caller disconnects, its request is skipped.
      return yield* Effect.onInterrupt(Deferred.await(answer), () => Deferred.interrupt(answer))
    }),
    /** Returns the next request. If the interface hasn't answered the last one, it gets that one again. */
    next: Effect.gen(function* () {
      let pending = currentRequest
      while (pending === undefined || (yield* Deferred.isDone(pending.answer))) pending = yield* takeRequest
      return pending.request
    }),
    /** Completes the current request. Returns false if no caller is waiting for the answer. */
    respond: (answer: JsonRecord) =>
      Effect.suspend(() => {
        const pending = currentRequest
        currentRequest = undefined
        return pending === undefined ? Effect.succeed(false) : Deferred.succeed(pending.answer, answer)
      })
  }
})
