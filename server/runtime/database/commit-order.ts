// Runs the work that transactions schedule for after their commit (`afterCommit`) in the order of the commits.

import { Context, Effect, Latch, Schedule } from "effect"
import { SqlClient, SqlError } from "effect/sql"

interface Turn {
  readonly work: Effect.Effect<void>[]
  /** The work scheduled last, and the savepoint at which it was scheduled. */
  newest?: { readonly savepoint: unknown; readonly work: Effect.Effect<void>[] }
  /** Opens once the work of all earlier commits is done. */
  readonly whenFirst: Latch.Latch
  isOver: boolean
}

/** The turn to whose transaction or work the current fiber belongs. */
const CurrentTurn = Context.Reference<Turn | undefined>("@kestrune/CurrentTurn", { defaultValue: () => undefined })

/** Retries while another process has locked the database. SQLite's own busy timeout would block the event loop. */
export const whileLocked = {
  while: (error: unknown) => error instanceof SqlError.SqlError && error.reason._tag === "LockTimeoutError",
  schedule: Schedule.spaced("100 millis").pipe(Schedule.upTo({ duration: "30 seconds" }))
}

/**
 * Wraps the client, with which the work of a later commit could run before that of an earlier one. A transaction enters
 * the queue while it still has the connection, and returns when its work is done. Exception: a transaction inside such
 * work doesn't wait for its own, which runs after the current one.
 */
export function inCommitOrder(client: SqlClient.SqlClient): SqlClient.SqlClient {
  const { withTransaction, afterCommit, transactionService } = client
  const queue: Turn[] = []

  const end = (turn: Turn) => {
    turn.isOver = true
    while (queue[0]?.isOver) queue.shift()
    queue[0]?.whenFirst.openUnsafe()
  }

  const takeTurn = (turn: Turn) =>
    turn.whenFirst.await.pipe(
      Effect.andThen(
        Effect.forEach(turn.work, (work) => Effect.ignoreCause(work, { log: "Error" }), { discard: true })
      ),
      Effect.ensuring(Effect.sync(() => end(turn)))
    )

  const outerContexts = new WeakMap<Context.Context<never>, Context.Context<never>>()
  /** Cached, because it copies the whole context, and a transaction may store many events. */
  const withoutTransaction = (context: Context.Context<never>) => {
    const known = outerContexts.get(context) ?? Context.omit(transactionService)(context)
    outerContexts.set(context, known as Context.Context<never>)
    return known
  }

  const isOpen = (context: Context.Context<never>) => Context.getOrUndefined(context, transactionService) !== undefined

  return Object.assign(client, {
    withTransaction: <A, E, R>(body: Effect.Effect<A, E, R>): Effect.Effect<A, E | SqlError.SqlError, R> =>
      Effect.withFiber((fiber) => {
        if (isOpen(fiber.context)) return withTransaction(body)
        const caller = fiber.getRef(CurrentTurn)
        const turn: Turn = { work: [], whenFirst: Latch.makeUnsafe(), isOver: false }
        let hasBegun = false
        const bodyInTurn = Effect.suspend(() => {
          hasBegun = true
          return Effect.provideService(body, CurrentTurn, turn)
        })
        return withTransaction(bodyInTurn).pipe(
          Effect.retry({ ...whileLocked, while: (error) => !hasBegun && whileLocked.while(error) }),
          Effect.onExit(() => {
            if (!queue.includes(turn)) return Effect.void
            if (turn.work.length === 0) return Effect.sync(() => end(turn))
            return caller === undefined || caller.isOver ? takeTurn(turn) : Effect.forkDetach(takeTurn(turn))
          })
        )
      }),

    afterCommit: <R>(work: Effect.Effect<void, never, R>): Effect.Effect<void, never, R> =>
      Effect.withFiber((fiber) => {
        const turn = fiber.getRef(CurrentTurn)
        if (turn === undefined || !isOpen(fiber.context)) return work
        const savepoint = Context.getOrUndefined(fiber.context, transactionService)
        const outer = withContext(work, withoutTransaction(fiber.context) as Context.Context<R>)
        if (turn.newest?.savepoint === savepoint) return Effect.asVoid(Effect.sync(() => turn.newest!.work.push(outer)))
        const newest = { savepoint, work: [outer] }
        // The client copies the context in which it is called, so it gets a minimal one.
        const transaction = Context.pick(transactionService)(fiber.context)
        return Effect.andThen(
          withContext(afterCommit(Effect.sync(() => turn.work.push(...newest.work))), transaction),
          Effect.sync(() => {
            turn.newest = newest
            if (!queue.includes(turn)) queue.push(turn)
            queue[0]?.whenFirst.openUnsafe()
          })
        )
      })
  })
}

/** Replaces the context instead of merging, which would copy both. */
const withContext = <A, E, R>(work: Effect.Effect<A, E, R>, context: Context.Context<R>) =>
  Effect.updateContext(work, (_: Context.Context<never>) => context)
