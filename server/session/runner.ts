// Manages the run of each session, and the callers that wait for it. Every decision is one synchronous step, so that no
// prompt is missed between two runs, and no two runs overlap.

import { Cause, type Context, Deferred, Effect, Exit, Fiber, Latch } from "effect"

/** Lets a run report which messages it has read, because all others need another run. */
export interface Run {
  /** Call this for every message of the user that the run has read. */
  readonly sawMessage: (messageID: string) => void
}

export interface Job<A, E> {
  /** The message to answer. It has been stored, so a run that starts now reads it. */
  readonly messageID: string
  readonly work: (run: Run) => Effect.Effect<A, E>
}

/** Work that needs the session idle. It isn't interrupted unless it allows that. */
export interface ExclusiveJob<A, E> {
  /** Run `ready` to let prompts be stored again before the end of the job. They are answered after it. */
  readonly work: (ready: Effect.Effect<void>) => Effect.Effect<A, E>
  /** Publishes no idle status at the end, because clients would take it for the end of an answer. */
  readonly isQuiet: boolean
}

/** The stored message, or undefined if it was no longer needed. */
export type Stored = { readonly info: { readonly id: string } } | undefined

/** Undefined if the run was cancelled. */
type Result<A, E> = Exit.Exit<A, E> | undefined

interface Waiter<A, E> extends Job<A, E> {
  readonly result: Deferred.Deferred<Result<A, E>>
}

/** Lasts from a prompt or an exclusive job until the session is idle again: one run, or several in a row. */
interface Turn<A, E> {
  readonly fiber: Fiber.Fiber<void>
  /** Closed while an exclusive job changes the conversation. */
  readonly ready: Latch.Latch
  waiting: readonly Waiter<A, E>[]
  /** "closed" accepts no more callers. "over" has no work left, and only publishes the idle status. */
  state: "open" | "closed" | "over"
}

/** `markBusy` is called before the prompt that starts a run is confirmed, so that no client takes the run for ended. */
export function makeRunners<A, E>(
  announceIdle: (sessionID: string) => Effect.Effect<void>,
  markBusy: (sessionID: string) => void = () => {}
) {
  /** The newest turn of every busy session. */
  const turns = new Map<string, Turn<A, E>>()
  /** The prompts that are being stored. */
  const promptsBeingStored = new Set<{ readonly sessionID: string; isStopped: boolean }>()
  /** Messages that were cancelled while they were being stored. No run starts for them. */
  const cancelledMessages = new Set<string>()
  let isDisposed = false

  /** Stores a prompt, but not while an exclusive job changes the conversation. No such job can start meanwhile. */
  const admit = <B extends Stored, F>(sessionID: string, store: Effect.Effect<B, F>) =>
    Effect.acquireUseRelease(
      Effect.sync(() => {
        const prompt = { sessionID, isStopped: false }
        promptsBeingStored.add(prompt)
        return prompt
      }),
      (prompt) =>
        Effect.map(Effect.andThen(turns.get(sessionID)?.ready.await ?? Effect.void, store), (message) => {
          if (prompt.isStopped && message !== undefined) cancelledMessages.add(message.info.id)
          return message
        }),
      (prompt) => Effect.sync(() => promptsBeingStored.delete(prompt))
    )

  const join = (sessionID: string, job: Job<A, E>) =>
    Effect.withFiber<Result<A, E>>(({ context }) => {
      if (isDisposed || cancelledMessages.delete(job.messageID)) return Effect.undefined
      const newest = turns.get(sessionID)
      const turn = newest?.state === "open" ? newest : beginTurn(sessionID, context, (turn) => runTurn(sessionID, turn))
      if (turn !== newest) markBusy(sessionID)
      const waiter = { ...job, result: Deferred.makeUnsafe<Result<A, E>>() }
      turn.waiting = [...turn.waiting, waiter]
      return Deferred.await(waiter.result)
    })

  const exclusive = <B, F>(sessionID: string, { work, isQuiet }: ExclusiveJob<B, F>) =>
    Effect.withFiber<Exit.Exit<B, F> | "busy">(({ context }) => {
      if (isDisposed) return Effect.interrupt
      if (isBusy(sessionID)) return Effect.succeed("busy")
      const result = Deferred.makeUnsafe<Exit.Exit<B, F>>()
      const runJob = Effect.fnUntraced(function* (turn: Turn<A, E>) {
        const exit = yield* Effect.exit(Effect.suspend(() => work(Effect.asVoid(turn.ready.open))))
        yield* turn.ready.open
        const isAwaited = turn.state === "open" && turn.waiting.length > 0
        if (!isAwaited) yield* endTurn(sessionID, turn, isQuiet && turn.state === "open")
        yield* Deferred.succeed(result, exit)
        if (isAwaited) yield* runTurn(sessionID, turn)
      })
      beginTurn(sessionID, context, runJob).ready.closeUnsafe()
      return Deferred.await(result)
    })

  /** Starts a turn that outlives its request. It waits until the previous turn has cleaned up. */
  const beginTurn = (
    sessionID: string,
    context: Context.Context<never>,
    work: (turn: Turn<A, E>) => Effect.Effect<void>
  ) => {
    const previous = turns.get(sessionID)
    const start = previous === undefined ? Effect.yieldNow : Fiber.await(previous.fiber)
    const fiber = Effect.runForkWith(context)(
      Effect.andThen(start, () => work(turn)),
      { uninterruptible: true }
    )
    const turn: Turn<A, E> = { fiber, ready: Latch.makeUnsafe(true), waiting: [], state: "open" }
    turns.set(sessionID, turn)
    return turn
  }

  const runTurn = Effect.fnUntraced(function* (sessionID: string, turn: Turn<A, E>) {
    while (true) {
      const seenMessages = new Set(turn.waiting.map(({ messageID }) => messageID))
      const run = { sawMessage: (messageID: string) => void seenMessages.add(messageID) }
      const exit = yield* Effect.exit(Effect.interruptible(Effect.suspend(() => turn.waiting[0]!.work(run))))

      const answered = turn.waiting.filter(({ messageID }) => seenMessages.has(messageID))
      turn.waiting = turn.waiting.filter(({ messageID }) => !seenMessages.has(messageID))
      const isAwaited = turn.state === "open" && turn.waiting.length > 0
      if (!isAwaited) yield* endTurn(sessionID, turn, false)
      settleWaiters(answered, exit)
      if (!isAwaited) return
    }
  })

  /** Marks the turn as over at once, so that no caller joins it while the idle status is published. */
  const endTurn = (sessionID: string, turn: Turn<A, E>, isQuiet: boolean) => {
    turn.state = "over"
    return Effect.map(isQuiet ? Effect.void : Effect.ignoreCause(announceIdle(sessionID), { log: "Error" }), () => {
      if (turns.get(sessionID) === turn) turns.delete(sessionID)
      settleWaiters(turn.waiting, undefined)
    })
  }

  const settleWaiters = (waiters: readonly Waiter<A, E>[], exit: Result<A, E>) => {
    const isCancelled = exit !== undefined && Exit.isFailure(exit) && Cause.hasInterruptsOnly(exit.cause)
    for (const { result } of waiters) Deferred.doneUnsafe(result, Exit.succeed(isCancelled ? undefined : exit))
  }

  const isBusy = (sessionID: string) =>
    (turns.get(sessionID)?.state ?? "over") !== "over" ||
    [...promptsBeingStored].some((prompt) => prompt.sessionID === sessionID)

  /** Returns when the work has cleaned up and the session is idle. */
  const cancel = (sessionID: string) =>
    Effect.suspend(() => {
      for (const prompt of promptsBeingStored) prompt.isStopped ||= prompt.sessionID === sessionID
      const turn = turns.get(sessionID)
      if (turn === undefined) return announceIdle(sessionID)
      if (turn.state === "open") turn.state = "closed"
      turn.fiber.interruptUnsafe()
      return Effect.asVoid(Fiber.await(turn.fiber))
    })

  /** Cancels all turns, and prevents new ones. */
  const dispose = Effect.suspend(() => {
    isDisposed = true
    return Effect.forEach([...turns.keys()], cancel, { concurrency: "unbounded", discard: true })
  })

  return { admit, join, exclusive, isBusy, cancel, dispose }
}
