// Allows one run at a time for each key. A run continues if the callers that wait for it are interrupted.

import { Deferred, Effect, Exit, Fiber, FiberSet } from "effect"

interface RunCoordinator<Key, E> {
  /** Starts a run or joins the current one, and returns its result. */
  readonly run: (key: Key) => Effect.Effect<void, E>
  /**
   * Starts a run without waiting for it. If there is one already, exactly one more follows it, however often this is
   * called.
   */
  readonly wake: (key: Key) => Effect.Effect<void>
  /** Stops the run, and returns when it has cleaned up. */
  readonly interrupt: (key: Key) => Effect.Effect<void>
  readonly active: Effect.Effect<readonly Key[]>
}

/** One run, or several in a row. */
interface Entry<E> {
  readonly done: Deferred.Deferred<void, E>
  pendingWake: boolean
  stopping: boolean
  owner?: Fiber.Fiber<void>
}

/** `force` is true for a run that was started by `run`, and false for one that was started by `wake`. */
export const makeRunCoordinator = Effect.fnUntraced(function* <Key, E>(
  drain: (key: Key, force: boolean) => Effect.Effect<void, E>
) {
  const fork = yield* FiberSet.makeRuntime<never, void, never>()
  const entries = new Map<Key, Entry<E>>()

  const begin = (key: Key, force: boolean) => {
    const entry: Entry<E> = { done: Deferred.makeUnsafe(), pendingWake: false, stopping: false }
    entries.set(key, entry)
    start(key, entry, force)
    return entry
  }

  const start = (key: Key, entry: Entry<E>, force: boolean) => {
    // Yields first, so that `owner` is set and the previous run has ended before the work begins.
    const work = Effect.andThen(Effect.yieldNow, () => drain(key, force))
    const settled = Effect.matchCauseEffect(Effect.interruptible(work), {
      onSuccess: () => Effect.sync(() => settle(key, entry, Exit.void)),
      onFailure: (cause) => Effect.sync(() => settle(key, entry, Exit.failCause(cause)))
    })
    entry.owner = fork(Effect.uninterruptible(settled))
  }

  const settle = (key: Key, entry: Entry<E>, exit: Exit.Exit<void, E>) => {
    const { pendingWake, stopping } = entry
    if (Exit.isSuccess(exit) && !stopping && pendingWake) {
      entry.pendingWake = false
      return start(key, entry, false)
    }
    if (pendingWake) begin(key, false)
    else entries.delete(key)
    Deferred.doneUnsafe(entry.done, exit)
  }

  const run = (key: Key): Effect.Effect<void, E> =>
    Effect.suspend(() => {
      const entry = entries.get(key)
      if (entry?.stopping) return Effect.andThen(Deferred.await(entry.done), () => run(key))
      return Deferred.await((entry ?? begin(key, true)).done)
    })

  return {
    run,
    wake: (key) =>
      Effect.sync(() => {
        const entry = entries.get(key)
        if (entry === undefined) begin(key, false)
        else entry.pendingWake = true
      }),
    interrupt: (key) =>
      Effect.suspend(() => {
        const entry = entries.get(key)
        if (entry?.owner === undefined) return Effect.void
        entry.stopping = true
        entry.pendingWake = false
        return Fiber.interrupt(entry.owner)
      }),
    active: Effect.sync(() => [...entries.keys()])
  } satisfies RunCoordinator<Key, E>
})
