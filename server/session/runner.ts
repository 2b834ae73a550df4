// Who works for a session, and who waits for it. Every decision is one synchronous step, so that no prompt falls between
// two runs, and no two runs go at once.

import { Cause, type Context, Deferred, Effect, Exit, Fiber } from "effect"

/** What a run tells its runner, so that no message which it has not read stays unanswered. */
export interface Run {
  /** To be called for every message of the user that the run has read. */
  readonly sawMessage: (messageID: string) => void
}

export interface Job<A, E> {
  /** It is stored: a run that begins now will read it. */
  readonly messageID: string
  readonly work: (run: Run) => Effect.Effect<A, E>
}

/** Nothing when the run was cancelled. */
type Result<A, E> = Exit.Exit<A, E> | undefined

interface Waiter<A, E> extends Job<A, E> {
  readonly result: Deferred.Deferred<Result<A, E>>
}

/** From a prompt until the session is idle again: one run, or several in a row. */
interface Turn<A, E> {
  readonly fiber: Fiber.Fiber<void>
  waiting: ReadonlyArray<Waiter<A, E>>
  /** "closed" takes nobody in any more; "over" has no work left, and only says so. */
  state: "open" | "closed" | "over"
}

export const makeRunners = <A, E>(announceIdle: (sessionID: string) => Effect.Effect<void>) => {
  /** The newest turn of every session that is at work. */
  const turns = new Map<string, Turn<A, E>>()
  let isDisposed = false

  const join = (sessionID: string, job: Job<A, E>) =>
    Effect.withFiber<Result<A, E>>(({ context }) => {
      if (isDisposed) return Effect.undefined
      const newest = turns.get(sessionID)
      const turn = newest?.state === "open" ? newest : begin(sessionID, context, newest)
      const waiter = { ...job, result: Deferred.makeUnsafe<Result<A, E>>() }
      turn.waiting = [...turn.waiting, waiter]
      return Deferred.await(waiter.result)
    })

  /** A turn outlives the request that it starts with, and begins when the one before it has cleaned up. */
  const begin = (sessionID: string, context: Context.Context<never>, previous: Turn<A, E> | undefined) => {
    const start = previous === undefined ? Effect.yieldNow : Fiber.await(previous.fiber)
    const work = Effect.andThen(start, () => take(sessionID, turn))
    const fiber = Effect.runForkWith(context)(work, { uninterruptible: true })
    const turn: Turn<A, E> = { fiber, waiting: [], state: "open" }
    turns.set(sessionID, turn)
    return turn
  }

  const take = Effect.fnUntraced(function* (sessionID: string, turn: Turn<A, E>) {
    while (true) {
      const seen = new Set(turn.waiting.map(({ messageID }) => messageID))
      const run = { sawMessage: (messageID: string) => void seen.add(messageID) }
      const exit = yield* Effect.exit(Effect.interruptible(Effect.suspend(() => turn.waiting[0]!.work(run))))

      const answered = turn.waiting.filter(({ messageID }) => seen.has(messageID))
      turn.waiting = turn.waiting.filter(({ messageID }) => !seen.has(messageID))
      if (turn.state === "open" && turn.waiting.length > 0) {
        settle(answered, exit)
        continue
      }

      turn.state = "over"
      yield* Effect.ignoreCause(announceIdle(sessionID), { log: "Error" })
      if (turns.get(sessionID) === turn) turns.delete(sessionID)
      settle(answered, exit)
      settle(turn.waiting, undefined)
      return
    }
  })

  const settle = (waiters: ReadonlyArray<Waiter<A, E>>, exit: Result<A, E>) => {
    const isCancelled = exit !== undefined && Exit.isFailure(exit) && Cause.hasInterruptsOnly(exit.cause)
    for (const { result } of waiters) Deferred.doneUnsafe(result, Exit.succeed(isCancelled ? undefined : exit))
  }

  const isBusy = (sessionID: string) => (turns.get(sessionID)?.state ?? "over") !== "over"

  /** Ends when the work has cleaned up and the session is idle. */
  const cancel = (sessionID: string) =>
    Effect.suspend(() => {
      const turn = turns.get(sessionID)
      if (turn === undefined) return announceIdle(sessionID)
      if (turn.state === "open") turn.state = "closed"
      turn.fiber.interruptUnsafe()
      return Effect.asVoid(Fiber.await(turn.fiber))
    })

  /** Nothing starts any more. */
  const dispose = Effect.suspend(() => {
    isDisposed = true
    return Effect.forEach([...turns.keys()], cancel, { concurrency: "unbounded", discard: true })
  })

  return { join, isBusy, cancel, dispose }
}
