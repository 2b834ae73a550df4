// By default, llama.cpp's server lets all its answers share one context, and breaks off all of them when that is full.
// From then on, it gets one request at a time.

import { APICallError } from "@ai-sdk/provider"
import { Effect, Fiber, Semaphore, Stream } from "effect"
import { isLoopback } from "#common/network/loopback.ts"
import { turnEnds } from "#common/phrases/turn-end.ts"
import { temporaryError } from "#server/llm/call-error.ts"

/** Called with true when a request waits for its turn for longer than a moment, and with false when the model reads it. */
export type AnnounceWait = (isWaiting: boolean) => Effect.Effect<void>

export function makeRequestQueues() {
  /** The servers whose answers share a context, by their address. */
  const queues = new Map<string, Semaphore.Semaphore>()

  const takeTurn = Effect.fnUntraced(function* (queue: Semaphore.Semaphore, announceWait: AnnounceWait) {
    const isFree = yield* Effect.acquireRelease(queue.takeIfAvailable(1), (isTaken) =>
      isTaken ? queue.release(1) : Effect.void
    )
    if (isFree) return yield* announceWait(false)
    // The title of a new conversation is made before its first answer, which mostly takes a moment.
    const announcement = yield* Effect.forkScoped(Effect.delay(announceWait(true), "1 second"))
    yield* queue.takeScoped(1)
    yield* Fiber.interrupt(announcement)
    yield* announceWait(false)
  })

  /** Sends the request at once, or when the answers before it have ended if the server can write only one. */
  return <A, R>(
    answer: Stream.Stream<A, unknown, R>,
    address: string,
    announceWait: AnnounceWait = () => Effect.void
  ) =>
    Stream.unwrap(
      Effect.suspend(() => {
        const queue = queues.get(address)
        if (queue !== undefined) return Effect.as(takeTurn(queue, announceWait), answer)
        // A model on this computer may read for minutes, while the reason for a retry would still say that it isn't
        // running. A refused connection is noticed within the second.
        const isLocal = isLoopback(URL.parse(address)?.hostname)
        const reading = Effect.forkScoped(Effect.delay(announceWait(false), "1 second"))
        return Effect.as(isLocal ? reading : Effect.void, answer)
      })
    ).pipe(
      Stream.mapError((failure) => {
        if (!isSharedContextFull(failure)) return failure
        if (!queues.has(address)) queues.set(address, Semaphore.makeUnsafe(1))
        return temporaryError(turnEnds.sharedContext, failure)
      })
    )
}

/** An answer that fills the context alone ends with the reason "length", and a prompt is refused with its length. */
const isSharedContextFull = (failure: unknown) =>
  APICallError.isInstance(failure) &&
  failure.statusCode === 500 &&
  failure.message.startsWith("Context size has been exceeded")
