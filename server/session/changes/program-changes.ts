// Records what programs change that a command has left running in the background. It belongs to the command's turn, also if
// other turns run meanwhile, the folder is closed or the server ends.

import { Effect, Fiber } from "effect"
import { generateID } from "#common/identifier.ts"
import { type Capture, Snapshot } from "#server/project/snapshot/snapshot.ts"
import { Database } from "#server/runtime/database/database.ts"
import { isOnDataDisk } from "#server/runtime/file/data-disk.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import {
  endLeftRunning,
  findWriting,
  type ProgramsMark,
  waitForLeftRunning
} from "#server/runtime/process/left-running.ts"
import { Storage } from "#server/runtime/storage/storage.ts"
import {
  type Changes,
  changesOf,
  closePeriod,
  noteVersion,
  type OpenPeriod,
  openPeriod
} from "#server/session/changes/period.ts"
import { type Answer, type Note, notesKeyOf } from "#server/session/changes/step-note.ts"
import { makeVersionJournal, type VersionJournal } from "#server/session/changes/version-journal.ts"

interface Programs {
  readonly answer: Answer
  readonly callID: string | undefined
  readonly mark: ProgramsMark
  /** The snapshot before the changes, and when they began. */
  readonly before: Capture
  readonly began: number
}

interface Recording {
  readonly programs: Programs
  readonly fiber: Fiber.Fiber<void>
}

/**
 * If programs have ended while the folder was closed, nobody knows when. What has changed within this time counts as
 * theirs.
 */
const maxUnwatchedMs = 60 * 60 * 1000
const noteRenewalMs = maxUnwatchedMs / 10

/** Doesn't wait, because the system may take long to end the watch of a large folder. */
export const closeWork = ({ period, following }: OpenPeriod) =>
  Effect.suspend(() => {
    if (period !== undefined) closePeriod(period)
    return Effect.forkDetach(Fiber.interruptAll(following))
  })

export const makeProgramChanges = Effect.fnUntraced(function* (
  store: (programs: Programs, changes: Changes) => Effect.Effect<void, Error>
) {
  const { servers } = yield* Database
  const snapshots = yield* Snapshot
  const storage = yield* Storage
  const currentRecordings = yield* perInstance(
    Effect.acquireRelease(
      Effect.sync(() => new Set<Recording>()),
      (recordings) => Fiber.interruptAll(Array.from(recordings, ({ fiber }) => fiber))
    )
  )

  /**
   * Continues a period that is already open, or that was only stored. Returns false if none is open, and no program is
   * running.
   */
  const record = Effect.fnUntraced(function* (
    programs: Programs,
    open: OpenPeriod = { following: [] },
    earlier?: VersionJournal
  ) {
    const { answer, callID, mark, before, began } = programs
    const isRunning = (yield* Effect.promise(() => findWriting(mark))).length > 0
    // A program of an open period may have written something just before it has ended.
    if (!isRunning && open.period === undefined) return false
    const { directory } = yield* currentInstance
    const recordings = yield* currentRecordings
    const isTimed = yield* Effect.promise(() => isOnDataDisk(directory))
    const { sessionID } = answer
    const period =
      open.period ?? openPeriod({ before, began, isTimed, isExact: () => false, sessionID, outlivesStep: true })
    period.before = before

    const key = [...notesKeyOf(directory), generateID("part")]
    const server = servers.ownName
    const { hash, growing } = before
    const note = { server, answer, callID, hash, growing: [...growing], began, hasEnded: false, programsID: mark.id }
    const writeNote = (isClosed: boolean) =>
      Effect.suspend(() =>
        storage.write(key, { ...note, isClosed, until: Date.now() + maxUnwatchedMs } satisfies Note)
      ).pipe(Effect.ignore({ log: "Warn" }))
    yield* writeNote(false)
    const journal = makeVersionJournal(storage, key)
    if (earlier !== undefined) yield* earlier.restore(period)
    yield* journal.write(period)

    const noteSaved = (file: string, content: Buffer) => noteVersion(period, file, content)
    const following =
      open.following.length > 0 ? open.following : [yield* Effect.forkDetach(snapshots.followTexts(before, noteSaved))]
    const renewal = yield* Effect.forkDetach(
      Effect.forever(Effect.andThen(Effect.sleep(noteRenewalMs), writeNote(false)))
    )
    const storing = yield* Effect.forkDetach(journal.follow(period))
    const work = Effect.gen(function* () {
      yield* Effect.promise((signal) => waitForLeftRunning(mark, signal, findWriting))
      period.ended = Date.now()
      yield* store(programs, yield* changesOf(snapshots, period))
      yield* Fiber.interrupt(storing)
      yield* journal.remove
      yield* storage.remove(key)
    }).pipe(
      // The programs go on, and so does this when the folder is opened again.
      Effect.onInterrupt(() => Effect.andThen(journal.write(period), writeNote(true))),
      Effect.ignoreCause({ log: "Warn" }),
      Effect.ensuring(Effect.suspend(() => closeWork({ period, following: [...following, renewal, storing] })))
    )
    // An undo also ends programs that only show files.
    const untilAllEnded = Effect.promise((signal) => waitForLeftRunning(mark, signal))
    const recording = { programs, fiber: yield* Effect.forkDetach(Effect.andThen(work, untilAllEnded)) }
    recordings.add(recording)
    recording.fiber.addObserver(() => recordings.delete(recording))
    return true
  })

  /** Ends the programs of some answers, and waits until their changes are stored. Returns whether one was still running. */
  const end = Effect.fnUntraced(function* <E>(findAnswers: Effect.Effect<ReadonlySet<string>, E>) {
    const all = [...(yield* currentRecordings)]
    if (all.length === 0) return false
    const answers = yield* findAnswers
    const recordings = all.filter(({ programs }) => answers.has(programs.answer.id))
    const hasEndedSome = yield* Effect.promise(() => endLeftRunning(recordings.map(({ programs }) => programs.mark)))
    for (const { fiber } of recordings) yield* Fiber.await(fiber)
    return hasEndedSome
  })

  return { record, end }
})
