// Changes several files or none. No other tool call of this process can change them at the same time.

import { Effect, type PlatformError, Result } from "effect"
import { isLocked } from "#common/node/file-in-use.ts"
import { type FileCall, type FileVersion, KnownFiles, type Lines, missingLines } from "#server/history/known-files.ts"
import type { Edit } from "#server/project/snapshot/revert/known-edits.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { noteChangedFiles } from "#server/tool/changed-program.ts"
import { type FileChange, type Files, isText } from "#server/tool/file/change.ts"
import { isUnopenable } from "#server/tool/file/kind.ts"
import { withNewerLines } from "#server/tool/file/newer-lines.ts"
import {
  bytesOf,
  decodeFiles,
  readFiles,
  sameBytes,
  type StoredFiles,
  writeFiles
} from "#server/tool/file/stored-files.ts"
import { idOfContent, versionOfContent } from "#server/tool/file/version.ts"
import { betweenCommands, type CommandNote, waitForCommands } from "#server/tool/running-commands.ts"
import { ToolWatch } from "#server/tool/watch.ts"

/** The lines that a file has and those that the model doesn't know. Files that it knows completely are missing. */
export type UnreadFiles = ReadonlyMap<string, { readonly count: number; readonly missing: readonly Lines[] }>

/**
 * Computes the changes. `changed` contains the files that were modified since the model last read them, whose new text
 * must not be lost. The plan is called again if files change before they are written.
 */
export type Plan<E> = (
  files: Files,
  changed: ReadonlySet<string>,
  unread: UnreadFiles
) => Result.Result<readonly FileChange[], E>

type Failure<E> = E | ToolCallError | PlatformError.PlatformError

interface Transaction<E, Denied, R> {
  readonly call: FileCall
  /** The open folder. Nothing is written if it was moved while the user was asked. */
  readonly directory: string
  /** All files that the plan may read or change. */
  readonly paths: readonly string[]
  readonly plan: Plan<E>
  readonly askPermission: (proposed: readonly FileChange[]) => Effect.Effect<void, Denied, R>
  readonly noteCommand?: CommandNote
  /** Runs `store`, which writes the files, and whatever else has to happen before the locks are released. */
  readonly apply: (
    store: Effect.Effect<readonly FileChange[], Failure<E>>
  ) => Effect.Effect<readonly FileChange[], Failure<E>, R>
}

/** How often to try while another program keeps changing a file, and the pause before the next attempt. */
const maxAttempts = 50
const pauseMs = 10

export const changeFiles = Effect.fnUntraced(function* <E, Denied, R>({
  call,
  directory,
  paths,
  plan,
  askPermission,
  noteCommand = () => Effect.void,
  apply
}: Transaction<E, Denied, R>) {
  const fs = yield* FSUtil
  const knownFiles = yield* KnownFiles
  const places = yield* placesOf(paths)
  const placeOf = (path: string) => places[paths.indexOf(path)]!
  // If two paths are the same file, the second change would overwrite the first.
  const duplicate = paths.find((_, at) => places.indexOf(places[at]!) < at)
  if (duplicate !== undefined) {
    return yield* new ToolCallError({
      reason: "invalid",
      message: `${duplicate} is another name of a file that is changed too. Use one name. Nothing was written.`
    })
  }

  /** `shownFiles` contains the files that the user was asked about. */
  const planFor = Effect.fnUntraced(function* (stored: StoredFiles, shownFiles: StoredFiles) {
    const files = yield* decodeFiles(stored)
    const changed = new Set<string>()
    /** What the model knows of the changed files. */
    const outdatedVersions = new Map<string, FileVersion>()
    const unread = new Map<string, { count: number; missing: readonly Lines[] }>()
    for (const path of paths) {
      const bytes = stored.get(path)?.bytes
      const version = bytes && (yield* idOfContent(path, bytes))
      const seen = yield* knownFiles.version(call, placeOf(path))
      const isAsSeen =
        seen === undefined || version === undefined
          ? sameBytes(shownFiles.get(path)?.bytes, bytes)
          : seen.id === version
      if (!isAsSeen) changed.add(path)
      if (!isAsSeen && seen !== undefined) outdatedVersions.set(path, seen)
      const file = files.get(path)
      // Nothing is lost with an empty file.
      if (version === undefined || !isText(file) || file.text.trim() === "") continue
      const count = file.text.split("\n").length - Number(file.text.endsWith("\n"))
      const missing = missingLines(yield* knownFiles.lines(call, placeOf(path), version), count)
      if (missing.length > 0) unread.set(path, { count, missing })
    }
    const changes = (yield* Effect.fromResult(plan(files, changed, unread))).map((change) => {
      const { path, movedFrom = path } = change
      const outdated = outdatedVersions.get(movedFrom)
      return outdated ? withNewerLines(change, outdated, unread.get(movedFrom)?.missing ?? []) : change
    })
    return { stored, changes, changed, unread }
  })

  /** Many programs empty a file before they save it, so a failure counts only if the files stay as they are. */
  const makePlan = Effect.fnUntraced(function* (shownFiles?: StoredFiles) {
    let stored = yield* readFiles(paths)
    for (let attempt = 1; ; attempt++) {
      const result = yield* Effect.result(planFor(stored, shownFiles ?? stored))
      if (Result.isSuccess(result)) return result.success
      yield* Effect.sleep(pauseMs)
      const present = yield* readFiles(paths)
      const isSettled = paths.every((path) => sameBytes(stored.get(path)?.bytes, present.get(path)?.bytes))
      if (isSettled || attempt === maxAttempts) return yield* Effect.fail(result.failure)
      stored = present
    }
  })

  const proposal = yield* makePlan()
  const { stored: shownFiles, changes: proposed } = proposal
  const misnamed = proposed.find(
    ({ path, after }) => !shownFiles.has(path) && isText(after) && isUnopenable(path, after.text)
  )
  if (misnamed !== undefined) {
    return yield* new ToolCallError({
      reason: "binary",
      message: `No program could open ${misnamed.path}: files of this type are not written as text. Write a text file, such as one in Markdown, and convert it with a command. Nothing was written.`
    })
  }
  // Otherwise, the user would be asked, and wait for a snapshot, before the change fails.
  const lockedPath = yield* findLocked(paths.filter((path) => shownFiles.has(path)))
  if (lockedPath !== undefined) {
    return yield* new ToolCallError({
      reason: "inUse",
      message: `${lockedPath} is open in another program, such as Word, and has to be closed there first. Nothing was written.`
    })
  }
  yield* askPermission(proposed)
  const edit = { messageID: call.messageID, directory, places }
  yield* waitForCommands(edit, noteCommand)
  const watch = yield* ToolWatch
  yield* watch.beforeFirstChange

  return yield* Effect.gen(function* () {
    // Folders may have been moved and links changed while the user was asked.
    const present = yield* placesOf(paths)
    const movedPath = (yield* fs.isDir(directory)) ? paths.find((_, at) => present[at] !== places[at]) : directory
    if (movedPath !== undefined) {
      return yield* new ToolCallError({
        reason: "changed",
        message: `${movedPath} was moved or renamed meanwhile. Nothing was written.`
      })
    }
    watch.reportsEdits()
    noteChangedFiles(directory, places)
    const onChanged = (path: string, edit: Edit) => watch.recordEdit(placeOf(path), edit)

    let latestPlan = proposal
    const recordVersions = Effect.fnUntraced(
      function* (changes: readonly FileChange[]) {
        for (const { path, movedFrom = path, after } of changes) {
          if (after === undefined) continue
          // The model has not read the rest of a file that others changed, so no version is noted as known.
          const isChanged = latestPlan.changed.has(movedFrom)
          const written = yield* versionOfContent(path, yield* bytesOf(after))
          const version = isChanged ? { ...written, id: "" } : written
          yield* knownFiles.recordWrite(call, placeOf(path), version, !isChanged && !latestPlan.unread.has(movedFrom))
        }
      },
      Effect.provideService(FSUtil, fs),
      Effect.ignore({ log: "Warn", message: "a file was not noted as known" })
    )
    const store = Effect.gen(function* () {
      for (let attempt = 1; ; attempt++) {
        latestPlan = yield* makePlan(shownFiles)
        const busyPath = yield* writeFiles(latestPlan.changes, latestPlan.stored, onChanged)
        if (busyPath === undefined) break
        if (attempt === maxAttempts) {
          return yield* new ToolCallError({
            reason: "inUse",
            message: `Another program keeps changing ${busyPath}. Nothing was written. Try again later.`
          })
        }
        yield* Effect.sleep(pauseMs)
      }
      yield* recordVersions(latestPlan.changes)
      return latestPlan.changes
    }).pipe(Effect.provideService(FSUtil, fs))

    const result = yield* apply(store)
    // `apply` may have changed the files again, for example by formatting.
    const formatted = result.filter((change) => !latestPlan.changes.includes(change))
    yield* recordVersions(formatted)
    for (const { path, after } of formatted) {
      const written = latestPlan.changes.find((change) => change.path === path)?.after
      if (written && after) onChanged(path, { before: yield* bytesOf(written), after: yield* bytesOf(after) })
    }
    return result
  }).pipe(withFileLocks(places), betweenCommands(edit))
})

/** Locks by real path, shared by all sessions and folders of this process. */
const locks = KeyedMutex.makeUnsafe<string>()

/** Takes the locks in sorted order, which prevents deadlocks. */
export const withFileLocks =
  (keys: readonly string[]) =>
  <A, E, R>(operation: Effect.Effect<A, E, R>) =>
    keys.toSorted().reduceRight((held, key) => locks.withLock(key)(held), operation)

const placesOf = (paths: readonly string[]) =>
  Effect.promise(() => Promise.all(paths.map((path) => resolveLinks(path))))

const findLocked = (paths: readonly string[]) =>
  Effect.promise(async () => {
    for (const path of paths) if (await isLocked(path)) return path
    return undefined
  })
