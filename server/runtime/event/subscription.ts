// Delivers published items as streams. Sending never waits for readers.

import { type Cause, Effect, Queue, Schema, type Scope, Stream } from "effect"

/** The reader was too slow and has missed items. */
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
    /** Buffers all items until they are read. */
    unbounded: (accepts: Accepts<Item>) => open<never>(Queue.unbounded(), accepts),
    /** Buffers only the newest item. */
    newest: (accepts: Accepts<Item>) => open<never>(Queue.sliding(1), accepts),
    /** Fails if more than `capacity` items are buffered. */
    bounded: (capacity: number) =>
      open<SubscriberOverflow>(
        Queue.dropping(capacity),
        () => true,
        (queue) => Effect.runSync(Queue.fail(queue, new SubscriberOverflow({ capacity })))
      ),
    /** Ends all streams. */
    end: () => {
      for (const { end } of readers) end()
    }
  }
}
