// By default, llama.cpp's server lets all its answers share one context, and breaks off all of them when that is full.
// From then on, it gets one request at a time.

import { APICallError } from "@ai-sdk/provider"
import { Effect, Fiber, Semaphore, Stream } from "effect"
import { turnEnds } from "#common/phrases/turn-end.ts"
import { temporaryError } from "#server/llm/call-error.ts"

/** Called when a request waits for its turn for longer than a moment, and again when the wait is over. */
export type AnnounceWait = (isWaiting: boolean) => Effect.Effect<void>

export function makeRequestQueues() {
  /** The servers whose answers share a context, by their address. */
  const queues = new Map<string, Semaphore.Semaphore>()

  const takeTurn = Effect.fnUntraced(function* (queue: Semaphore.Semaphore, announceWait: AnnounceWait) {
    const isFree = yield* Effect.acquireRelease(queue.takeIfAvailable(1), (isTaken) =>
      isTaken ? queue.release(1) : Effect.void
    )
    if (isFree) return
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
        return Effect.as(queue === undefined ? Effect.void : takeTurn(queue, announceWait), answer)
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
