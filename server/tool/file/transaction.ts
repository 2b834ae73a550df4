// Changes several files or none. No other tool call of this process can change them at the same time.

import { Effect, type PlatformError, type Result } from "effect"
import { type FileCall, KnownFiles } from "#server/history/known-files.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { landing } from "#server/runtime/file/real-path.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { type FileChange, type FileContent, type Files, isText } from "#server/tool/file/change.ts"
import { isUnopenable } from "#server/tool/file/kind.ts"
import { decode, encode, TextFileError } from "#server/tool/file/text.ts"
import { versionOf } from "#server/tool/file/version.ts"
import { ToolWatch } from "#server/tool/watch.ts"

/**
 * Computes the changes. `changed` contains the files that were modified since the model last read them, whose new text
 * must not be lost. The plan is called again if files change while the user is asked.
 */
export type Plan<E> = (files: Files, changed: ReadonlySet<string>) => Result.Result<readonly FileChange[], E>

interface Transaction<E, Denied, A, R> {
  readonly call: FileCall
  /** The open folder. Nothing is written if it was moved while the user was asked. */
  readonly directory: string
  /** All files that the plan may read or change. */
  readonly paths: readonly string[]
  readonly plan: Plan<E>
  readonly agree: (proposed: readonly FileChange[]) => Effect.Effect<void, Denied, R>
  /** Runs `store`, which writes the files, and whatever else has to happen before the locks are released. */
  readonly apply: (
    store: Effect.Effect<void, TextFileError | PlatformError.PlatformError>,
    changes: readonly FileChange[]
  ) => Effect.Effect<A, TextFileError | PlatformError.PlatformError, R>
}

export const changeFiles = Effect.fnUntraced(function* <E, Denied, A, R>({
  call,
  directory,
  paths,
  plan,
  agree,
  apply
}: Transaction<E, Denied, A, R>) {
  const fs = yield* FSUtil
  const known = yield* KnownFiles
  const places = yield* placesOf(paths)
  const placeOf = (path: string) => places[paths.indexOf(path)]!
  // If two paths are the same file, the second change would overwrite the first.
  const twin = paths.find((_, at) => places.indexOf(places[at]!) < at)
  if (twin !== undefined) {
    return yield* new TextFileError({
      message: `${twin} is another name of a file that is changed too. Use one name. Nothing was written.`
    })
  }
  const shown = yield* readAll(paths)
  const outdated: string[] = []
  for (const path of shown.keys()) {
    const version = yield* known.version(call, placeOf(path))
    if (version !== undefined && version !== (yield* versionOf(path))) outdated.push(path)
  }
  const proposed = yield* Effect.fromResult(plan(yield* decodeAll(shown), new Set(outdated)))
  const misnamed = proposed.find(
    ({ path, after }) => !shown.has(path) && isText(after) && isUnopenable(path, after.text)
  )
  if (misnamed !== undefined) {
    return yield* new TextFileError({
      message: `No program could open ${misnamed.path}: files of this type are not written as text. Write a text file, such as one in Markdown, and convert it with a command. Nothing was written.`
    })
  }
  yield* agree(proposed)
  const watch = yield* ToolWatch
  yield* watch.begins

  return yield* Effect.gen(function* () {
    // Folders may have been moved and links changed while the user was asked.
    const present = yield* placesOf(paths)
    const moved = (yield* fs.isDir(directory)) ? paths.find((_, at) => present[at] !== places[at]) : directory
    if (moved !== undefined) {
      return yield* new TextFileError({
        message: `${moved} was moved or renamed meanwhile. Nothing was written.`
      })
    }
    const stored = yield* readAll(paths)
    const isAsShown = (path: string) => sameBytes(shown.get(path)?.bytes, stored.get(path)?.bytes)
    const changed = new Set([...outdated, ...paths.filter((path) => !isAsShown(path))])
    const final = paths.every(isAsShown) ? proposed : yield* Effect.fromResult(plan(yield* decodeAll(stored), changed))

    const note = Effect.gen(function* () {
      for (const { path, movedFrom = path, after } of final) {
        if (after === undefined) continue
        // The model has not read the rest of a file that others changed, so no version is noted as known.
        yield* known.written(call, placeOf(path), changed.has(movedFrom) ? "" : yield* versionOf(path))
      }
    }).pipe(Effect.provideService(FSUtil, fs), Effect.ignore({ log: "Warn", message: "a file was not noted as known" }))
    watch.changes(places)
    const result = yield* apply(
      Effect.andThen(store(final, stored), note).pipe(Effect.provideService(FSUtil, fs)),
      final
    )
    // Noted again, because `apply` may have changed the files, for example by formatting.
    yield* note
    return result
  }).pipe(holding(places))
})

/** Locks by real path, shared by all sessions and folders of this process. */
const locks = KeyedMutex.makeUnsafe<string>()

/** Takes the locks in sorted order, which prevents deadlocks. */
export const holding =
  (keys: readonly string[]) =>
  <A, E, R>(operation: Effect.Effect<A, E, R>) =>
    keys.toSorted().reduceRight((held, key) => locks.withLock(key)(held), operation)

interface StoredFile {
  readonly bytes: Uint8Array
  readonly mode: number | undefined
}
type StoredFiles = ReadonlyMap<string, StoredFile>

const placesOf = (paths: readonly string[]) => Effect.promise(() => Promise.all(paths.map((path) => landing(path))))

const readAll = Effect.fnUntraced(function* (paths: readonly string[]) {
  const files = new Map<string, StoredFile>()
  for (const path of paths) {
    const file = yield* readStored(path)
    if (file !== undefined) files.set(path, file)
  }
  return files
})

const readStored = Effect.fnUntraced(
  function* (path: string) {
    const fs = yield* FSUtil
    const { type, mode } = yield* fs.stat(path)
    if (type !== "File") return yield* new TextFileError({ message: `${path} is a folder or a device, not a file.` })
    return { bytes: yield* fs.readFile(path), mode: mode & 0o777 }
  },
  Effect.catchReason("PlatformError", "NotFound", () => Effect.undefined)
)

const decodeAll = Effect.fnUntraced(function* (stored: StoredFiles) {
  const files = new Map<string, FileContent>()
  for (const [path, { bytes }] of stored) {
    files.set(
      path,
      yield* decode(bytes).pipe(
        naming(path),
        Effect.catch((error) => Effect.succeed({ bytes, error }))
      )
    )
  }
  return files
})

/** Adds the path to the message, because a patch may change several files. */
const naming = (path: string) =>
  Effect.mapError((error: TextFileError) => new TextFileError({ message: `${path}: ${error.message}` }))

export const sameBytes = (one: Uint8Array | undefined, other: Uint8Array | undefined) =>
  one === undefined || other === undefined ? one === other : Buffer.compare(one, other) === 0

/** Writes all files. If one fails, restores those already written. */
const store = Effect.fnUntraced(function* (changes: readonly FileChange[], stored: StoredFiles) {
  const wanted = new Map<string, StoredFile | undefined>()
  for (const { path, movedFrom, after } of changes) {
    if (after === undefined) continue
    const mode = movedFrom === undefined ? undefined : stored.get(movedFrom)?.mode
    const bytes = isText(after) ? yield* encode(after.text, after.format).pipe(naming(path)) : after.bytes
    wanted.set(path, { bytes, mode })
  }
  for (const { path, movedFrom = path } of changes) if (!wanted.has(movedFrom)) wanted.set(movedFrom, undefined)

  const done: string[] = []
  for (const [path, file] of wanted) {
    yield* put(path, file).pipe(Effect.tapError(() => Effect.forEach(done, (one) => restore(one, stored.get(one)))))
    done.unshift(path)
  }
}, Effect.uninterruptible)

const put = (path: string, file: StoredFile | undefined) =>
  FSUtil.use((fs) =>
    file === undefined
      ? fs.remove(path)
      : fs.writeWithDirs(path, file.bytes, file.mode === undefined ? {} : { mode: file.mode })
  )

const restore = (path: string, file: StoredFile | undefined) =>
  Effect.catch(put(path, file), (error) =>
    Effect.logError("could not undo a change to a file", { path, error: error.message })
  )
