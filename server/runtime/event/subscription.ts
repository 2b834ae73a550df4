// Streams of what is published. Publishing never waits for who reads it.

import { type Cause, Effect, Queue, Schema, type Scope, Stream } from "effect"

/** The reader was too slow. What it shows may be out of date. */
export class SubscriberOverflow extends Schema.TaggedError<SubscriberOverflow>()("EventV2.SubscriberOverflow", {
  capacity: Schema.Natural
}) {}

type Accepts<Item> = (item: Item) => boolean
type Open<Item, E> = Effect.Effect<Stream.Stream<Item, E>, never, Scope.Scope>

export function makeSubscriptions<Item>() {
  const readers = new Set<{ readonly accepts: Accepts<Item>; readonly offer: (item: Item) => void; end: () => void }>()

  const open = <E>(
    makeQueue: Effect.Effect<Queue.Queue<Item, E | Cause.Done>>,
    accepts: Accepts<Item>,
    onFull?: (queue: Queue.Queue<Item, E | Cause.Done>) => void
  ): Open<Item, E> =>
    Effect.gen(function* () {
      const queue = yield* makeQueue
      const offer = (item: Item) => void (Queue.offerUnsafe(queue, item) || onFull?.(queue))
      const reader = { accepts, offer, end: () => void Queue.endUnsafe(queue) }
      yield* Effect.acquireRelease(
        Effect.sync(() => readers.add(reader)),
        () => Effect.sync(() => readers.delete(reader))
      )
      return Stream.fromQueue(queue) as Stream.Stream<Item, E>
    })

  return {
    send: (item: Item) => {
      for (const { accepts, offer } of readers) if (accepts(item)) offer(item)
    },
    /** Keeps all that its reader hasn't taken yet. */
    unbounded: (accepts: Accepts<Item>) => open<never>(Queue.unbounded(), accepts),
    /** Keeps only the newest. */
    newest: (accepts: Accepts<Item>) => open<never>(Queue.sliding(1), accepts),
    /** Fails when more than `capacity` items wait. */
    bounded: (capacity: number) =>
      open<SubscriberOverflow>(
        Queue.dropping(capacity),
        () => true,
        (queue) => Effect.runSync(Queue.fail(queue, new SubscriberOverflow({ capacity })))
      ),
    /** Ends every stream. */
    end: () => {
      for (const { end } of readers) end()
    }
  }
}
