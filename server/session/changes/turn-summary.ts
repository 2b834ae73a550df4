// Keeps the summaries of running turns up to date. Every summary contains all changes of its turn so far, and the event
// log keeps every version, so one after each step would make the log grow with the square of their number.

import { Effect, Fiber, Latch } from "effect"
import { Database } from "#server/runtime/database/database.ts"
import { Hash } from "#server/runtime/hash.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { Storage } from "#server/runtime/storage/storage.ts"
import { SessionSummary, type Turn } from "#server/session/changes/summary.ts"

/** The least time between two summaries of a running turn. */
const intervalMs = 10_000

interface RunningTurn extends Turn {
  /** Whether the turn has changes that its summary lacks. The latch is open then. */
  isOutdated: boolean
  readonly outdatedLatch: Latch.Latch
  updates?: Fiber.Fiber<void>
}

/** Stored until the turn has its last summary, which the next server adds if this one dies. */
interface Note extends Turn {
  readonly server: string
}

const notesKey = Effect.map(currentInstance, ({ directory }) => ["summarizing", Hash.fast(directory)])

export const makeTurnSummaries = Effect.gen(function* () {
  const { servers } = yield* Database
  const storage = yield* Storage
  const { summarize } = yield* SessionSummary
  /** By the message that started the turn. */
  const runningTurns = new Map<string, RunningTurn>()

  const updateSummary = (turn: RunningTurn) =>
    Effect.suspend(() => {
      if (!turn.isOutdated) return Effect.void
      turn.isOutdated = false
      turn.outdatedLatch.closeUnsafe()
      return summarize(turn)
    })

  const keepUpdating = (turn: RunningTurn) =>
    turn.outdatedLatch.await.pipe(
      // An interruption waits until the summary is stored.
      Effect.andThen(Effect.uninterruptible(updateSummary(turn))),
      Effect.andThen(Effect.sleep(intervalMs)),
      Effect.forever,
      Effect.interruptible
    )

  const removeNote = ({ messageID }: Turn) =>
    Effect.flatMap(notesKey, (notes) => Effect.ignore(storage.remove([...notes, messageID]), { log: "Warn" }))

  return {
    /** Call this before the first changes of a turn are stored. */
    begin: Effect.fnUntraced(function* ({ sessionID, messageID }: Turn) {
      if (runningTurns.has(messageID)) return
      const turn: RunningTurn = { sessionID, messageID, isOutdated: false, outdatedLatch: Latch.makeUnsafe(false) }
      runningTurns.set(messageID, turn)
      const note: Note = { server: servers.ownName, sessionID, messageID }
      yield* Effect.ignore(storage.write([...(yield* notesKey), messageID], note), { log: "Warn" })
      turn.updates = yield* Effect.forkIn(keepUpdating(turn), (yield* currentInstance).scope)
    }),

    /** Has the turn summarised now, or as soon as its last summary is old enough. */
    markOutdated: ({ messageID }: Turn) =>
      Effect.sync(() => {
        const turn = runningTurns.get(messageID)
        if (turn === undefined) return
        turn.isOutdated = true
        turn.outdatedLatch.openUnsafe()
      }),

    /** Stores the last summaries of the session's turns. */
    end: Effect.fnUntraced(function* (sessionID: string) {
      for (const turn of [...runningTurns.values()].filter((turn) => turn.sessionID === sessionID)) {
        runningTurns.delete(turn.messageID)
        if (turn.updates !== undefined) yield* Fiber.interrupt(turn.updates)
        yield* updateSummary(turn)
        yield* removeNote(turn)
      }
    }),

    /** Returns the turns in this folder whose server has died before it stored their last summary. */
    abandonedTurns: Effect.gen(function* () {
      const notes = yield* Effect.forEach(yield* storage.list(yield* notesKey), (key) => storage.read<Note>(key))
      return notes.filter(({ server }) => !servers.isRunning(server))
    }),
    completeTurn: (turn: Turn) => Effect.andThen(summarize(turn), removeNote(turn))
  }
})
