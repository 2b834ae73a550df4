// A mutex for each key.

import { Effect, Semaphore } from "effect"

export interface KeyedMutex<Key> {
  readonly withLock: (key: Key) => <A, E, R>(operation: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
  /** The number of keys that are locked or waited for. */
  readonly size: Effect.Effect<number>
}

function makeUnsafe<Key>(): KeyedMutex<Key> {
  const entries = new Map<Key, { readonly semaphore: Semaphore.Semaphore; users: number }>()

  const enter = (key: Key) =>
    Effect.sync(() => {
      const entry = entries.get(key) ?? { semaphore: Semaphore.makeUnsafe(1), users: 0 }
      entries.set(key, entry)
      // Waiters count too, because entering happens before the permit is taken. With a1 running
      // and a2 waiting, `users` is 2; a1 leaving makes it 1, so the entry survives for a2.
      entry.users += 1
      return entry
    })

  return {
    withLock: (key) => (operation) =>
      Effect.acquireUseRelease(
        enter(key),
        ({ semaphore }) => semaphore.withPermit(operation),
        (entry) =>
          Effect.sync(() => {
            entry.users -= 1
            // Deleting earlier would give the next caller a fresh semaphore, which could run
            // alongside a waiter on the old one.
            if (entry.users === 0) entries.delete(key)
          })
      ),
    size: Effect.sync(() => entries.size)
  }
}

export const KeyedMutex = { makeUnsafe }
