// Separates the file changes of a step's tools from those that the user makes meanwhile. Snapshots are taken around the
// periods in which a tool works, not while it waits for the user's answer or while the model thinks.

import type { Stats } from "node:fs"
import { lstat } from "node:fs/promises"
import { basename } from "node:path"
import { Effect, Fiber, Latch, Semaphore } from "effect"
import type { Edit, KnownEdits } from "#server/project/snapshot/known-edits.ts"
import type { Capture, Patch, Snapshot, SnapshotChanges } from "#server/project/snapshot/snapshot.ts"
import { contains } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import {
  isCompiled,
  isEditorLock,
  isWrittenAlone,
  type NameCheck,
  programsIn,
  readNames
} from "#server/session/written-files.ts"
import { sameBytes } from "#server/tool/file/stored-files.ts"
import { ToolWatch } from "#server/tool/watch.ts"

/** The changes of a period, and the snapshot after it. Undefined if they are unknown. */
export type Changes = { readonly now: Capture; readonly patches: readonly Patch[] } | undefined

/** What the user is told about the snapshot that makes a call undoable. */
export type SnapshotNote = "saving" | "failed"

export interface CallReports {
  /** Runs before the call can change files. */
  readonly onBegin: Effect.Effect<void>
  readonly noteSnapshot: (snapshot: SnapshotNote | undefined) => Effect.Effect<void>
}

interface Options {
  /** The folder in which tools run. */
  readonly directory: string
  readonly snapshots: Pick<Snapshot["Service"], "isEnabled" | "patch" | "separate">
  /** Takes the snapshot before a period. A tool that has waited for the user needs a fresh one. */
  readonly capture: (hasWaited: boolean) => Effect.Effect<Capture | undefined>
  /** Called before a tool begins to work. Returns the function to call at the end of the period. */
  readonly startRecording: (before: Capture) => Effect.Effect<Recorder>
}

/** `changes` compares the folder, which may take long. `ended` is undefined if calls are still working. */
type Recorder = (changes: Effect.Effect<Changes>, ended: number | undefined) => Effect.Effect<void>

interface Call {
  /** The arguments, as JSON. */
  readonly input: string
  /** 0 until it can change files. */
  began: number
  /** When it last stopped working. */
  ended: number
  isWorking: boolean
  /** The call has waited for the user, who may have changed files meanwhile. */
  hasWaited: boolean
  /** The tool has reported exactly which files it changes. */
  isExact: boolean
  readonly noteSnapshot: CallReports["noteSnapshot"]
}

interface Period {
  readonly before: Capture
  readonly record: Recorder
  ended?: number
  /** The period ended because its calls wait for the user, who may change files meanwhile. */
  isPaused: boolean
  readonly calls: Set<Call>
  /**
   * By real path, the files that calls have reported: `ownEdits` are those of this period, `othersFiles` those of
   * other steps and conversations.
   */
  readonly ownEdits: Map<string, Edit[]>
  readonly othersFiles: Set<string>
}

/** After this time, the user is told why a tool doesn't start yet. */
const noticeDelayMs = 1000

const noReports: CallReports = { onBegin: Effect.void, noteSnapshot: () => Effect.void }

/** The periods of all conversations whose changes aren't known yet. */
const periods = new Set<Period>()

/** The files that nobody but commands has ever written, each with git's id of its content and the programs that ran. */
const outputs = new Map<string, { readonly id: string; readonly programs: readonly string[] }>()

export function watchToolChanges({ directory, snapshots, capture, startRecording }: Options) {
  const lock = Semaphore.makeUnsafe(1)
  const allDone = Latch.makeUnsafe(true)
  let workingCalls = 0
  let hasEnded = false
  let currentPeriod: Period | undefined

  const beginWork = (call: Call) =>
    Effect.gen(function* () {
      const before = workingCalls === 0 ? yield* Effect.interruptible(capture(call.hasWaited)) : undefined
      if (before !== undefined) {
        const record = yield* startRecording(before)
        currentPeriod = {
          before,
          record,
          isPaused: false,
          calls: new Set(),
          ownEdits: new Map(),
          othersFiles: new Set()
        }
        periods.add(currentPeriod)
      }
      if (currentPeriod === undefined && (yield* snapshots.isEnabled())) yield* call.noteSnapshot("failed")
      currentPeriod?.calls.add(call)
      call.isWorking = true
      call.began = Date.now()
      call.ended = Infinity
      workingCalls++
      allDone.closeUnsafe()
    }).pipe(lock.withPermit, explainDelay(call), Effect.uninterruptible)

  /** Interrupts a call that was stopped while it waited to start, because its changes would no longer be recorded. */
  const interruptIfEnded = Effect.suspend(() => (hasEnded ? Effect.interrupt : Effect.void))

  const endWork = (call: Call, isPaused: boolean) =>
    Effect.suspend(() => {
      if (!call.isWorking) return Effect.void
      call.isWorking = false
      call.ended = Date.now()
      if (--workingCalls > 0) return Effect.void
      allDone.openUnsafe()
      if (currentPeriod !== undefined) {
        currentPeriod.ended = call.ended
        currentPeriod.isPaused = isPaused
      }
      return endPeriod(Effect.void)
    })

  /** Ends the period. The folder is compared once `quiet` has completed. */
  const endPeriod = (quiet: Effect.Effect<unknown>) =>
    Effect.suspend(() => {
      if (currentPeriod === undefined) return Effect.void
      const period = currentPeriod
      currentPeriod = undefined
      const changes = Effect.andThen(quiet, snapshots.patch(period.before)).pipe(
        Effect.flatMap((found) =>
          found === undefined
            ? Effect.as(tellAll(period, "failed"), undefined)
            : Effect.map(selectOwnChanges({ directory, snapshots }, period, found), (patches) => ({
                now: found.now,
                patches
              }))
        ),
        Effect.ensuring(Effect.sync(() => periods.delete(period)))
      )
      return period.record(changes, period.ended)
    })

  return {
    /**
     * Runs the work of a tool that can change files. Watches it from its start, or with `isAnnounced` from when the
     * tool says so.
     */
    watchTool:
      (args: unknown, isAnnounced = false, { onBegin, noteSnapshot } = noReports) =>
      <A, E, R>(work: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> => {
        const input = JSON.stringify(args) ?? ""
        const call: Call = {
          input,
          began: 0,
          ended: Infinity,
          isWorking: false,
          hasWaited: false,
          isExact: false,
          noteSnapshot
        }
        const begin = Effect.andThen(onBegin, beginWork(call))
        const watch: ToolWatch = {
          // Continues to watch the call only if the user allows it, because a refused call changes nothing more.
          pauseDuring: (ask) =>
            Effect.uninterruptibleMask((restore) =>
              endWork(call, true).pipe(
                Effect.andThen(restore(ask)),
                Effect.tap(() => {
                  call.hasWaited = true
                  const isStillWatched = call.isWorking || (isAnnounced && call.began === 0)
                  return isStillWatched ? Effect.void : Effect.andThen(beginWork(call), interruptIfEnded)
                })
              )
            ),
          beforeFirstChange: Effect.suspend(() => {
            if (!call.isWorking) return Effect.andThen(begin, interruptIfEnded)
            call.began = Date.now()
            return Effect.void
          }),
          announceFiles: (places) => {
            call.isExact = true
            for (const period of periods) {
              for (const place of places) {
                if (period !== currentPeriod) period.othersFiles.add(place)
                else if (!period.ownEdits.has(place)) period.ownEdits.set(place, [])
              }
            }
          },
          recordEdit: (place, edit) => {
            const edits = currentPeriod?.ownEdits.get(place)
            const last = edits?.at(-1)
            if (last && sameBytes(last.after, edit.before)) edits?.splice(-1, 1, { ...last, after: edit.after })
            else edits?.push(edit)
          }
        }
        return Effect.acquireUseRelease(
          isAnnounced ? Effect.void : begin,
          () => Effect.andThen(interruptIfEnded, Effect.provideService(work, ToolWatch, watch)),
          () => endWork(call, false)
        )
      },
    /** Call this once. Calls that still work are recorded when they have ended, and no other call can start. */
    end: Effect.suspend(() => {
      hasEnded = true
      // A command that was stopped may write until it has really ended.
      return endPeriod(Effect.timeoutOption(allDone.await, "10 seconds"))
    })
  }
}

const tellAll = ({ calls }: Period, snapshot: SnapshotNote) =>
  Effect.forEach(calls, ({ noteSnapshot }) => noteSnapshot(snapshot))

/** Tells the user what a tool waits for. The first snapshot of a folder with much data takes long. */
const explainDelay =
  ({ noteSnapshot }: Call) =>
  <A, E>(work: Effect.Effect<A, E>) =>
    Effect.acquireUseRelease(
      Effect.forkChild(Effect.interruptible(Effect.delay(noteSnapshot("saving"), noticeDelayMs))),
      () => work,
      (notice) => Effect.andThen(Fiber.interrupt(notice), noteSnapshot(undefined))
    )

/** A command mostly changes the files that it names at once. A later change of such a file may as well be the user's. */
const quickChangeMs = 2000
/**
 * In this time, the user hardly saves the very file that a command names. During a longer command, such as a run of TeX,
 * any change may be the user's.
 */
const briefCallMs = 1000
/** The times of files come from a coarser clock than `Date.now()`. */
const clockStepMs = 20

/** Returns the part of the patch that the period's calls have written, or may have written. */
const selectOwnChanges = Effect.fnUntraced(function* (
  { directory, snapshots }: Pick<Options, "directory" | "snapshots">,
  { ended = Infinity, isPaused, calls, ownEdits, othersFiles }: Period,
  { patch, changes }: SnapshotChanges
) {
  if (patch === undefined) return []
  const all = [...calls]
  const isExact = all.every((call) => call.isExact)
  const doubtful: string[] = []
  const known = new Map<string, KnownEdits>()
  const nameChecks = new Map<Call, NameCheck>()
  for (const call of all.filter((one) => !one.isExact)) {
    nameChecks.set(call, yield* Effect.promise(() => readNames(directory, call.input)))
  }

  const isOutput = async (file: string, stats: Stats, writers: readonly Call[]) => {
    if (writers.length > 0 && (await isCompiled(file, stats))) return true
    const change = changes.get(file)
    const newFolders = (patch.folders ?? []).filter((folder) => contains(folder, file))
    const names = [file, ...newFolders].map((path) => basename(path))
    if (change === undefined || !writers.some((call) => names.some((name) => nameChecks.get(call)?.(name))))
      return false
    const programs = writers.flatMap(({ input }) => programsIn(input))
    const output = outputs.get(file)
    const isRewritten = output?.id === change.before.id && programs.some((name) => output.programs.includes(name))
    if (!(await isWrittenAlone({ directory, file, stats, isNew: change.status === "added", isRewritten }))) return false
    outputs.set(file, { id: change.after.id, programs })
    return true
  }

  const isOwn = Effect.fnUntraced(function* (file: string) {
    if (isEditorLock(file)) return false
    const realPath = ownEdits.size + othersFiles.size === 0 ? file : yield* Effect.promise(() => resolveLinks(file))
    const edits = ownEdits.get(realPath) ?? []
    if (edits.length === 0 && (isExact || othersFiles.has(realPath))) return false
    const name = JSON.stringify(basename(file)).slice(1, -1)
    const found = yield* Effect.promise(() => lstat(file).catch(() => undefined))
    const changedAt = found?.ctimeMs ?? ended
    const isInTime = ({ began }: Call) => changedAt > began - clockStepMs && changedAt <= ended
    const mayHaveWritten = (call: Call) =>
      !call.isExact && isInTime(call) && changedAt <= call.began + quickChangeMs && call.input.includes(name)
    const writers = all.filter(mayHaveWritten)
    const isBrief = (call: Call) => changedAt <= call.ended && call.ended - call.began <= briefCallMs
    if (edits.length > 0) known.set(file, { edits, isDoubtful: writers.length > 0 })
    else if (isPaused && !all.some(isInTime)) return false
    else if (found !== undefined && (yield* Effect.promise(() => isOutput(file, found, all.filter(isInTime)))))
      return true
    else if (!writers.some(isBrief)) doubtful.push(file)
    return true
  })
  const files = yield* Effect.filter(patch.files, isOwn)
  const large = yield* Effect.filter(patch.large ?? [], isOwn)
  const beyond = yield* Effect.filter(patch.beyond ?? [], isOwn)
  const { folders = [], large: _large, beyond: _beyond, ...rest } = patch
  const createdFolders = isExact ? folders.filter((folder) => files.some((file) => contains(folder, file))) : folders
  if (files.length + large.length + beyond.length + createdFolders.length === 0) return []
  const part = {
    ...rest,
    files,
    ...(createdFolders.length > 0 && { folders: createdFolders }),
    ...(large.length > 0 && { large }),
    ...(beyond.length > 0 && { beyond }),
    ...(doubtful.length > 0 && { doubtful })
  } satisfies Patch
  return yield* snapshots.separate(part, known)
})
