// Changes several files at once, or none of them, while nobody else in this process changes one.

import { Effect, type PlatformError, type Result } from "effect"
import { type FileCall, KnownFiles } from "#server/history/known-files.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { landing } from "#server/tool/external-directory.ts"
import { type FileChange, type FileContent, type Files, isText } from "#server/tool/file/change.ts"
import { opensNever } from "#server/tool/file/kind.ts"
import { decode, encode, TextFileError } from "#server/tool/file/text.ts"
import { versionOf } from "#server/tool/file/version.ts"
import { ToolWatch } from "#server/tool/watch.ts"

/**
 * Works out the changes. `changed` are the files that somebody has written to since the model last saw them: only their
 * present text may be changed, and none of it be lost. The plan is called a second time when files have changed while the
 * user was asked.
 */
export type Plan<E> = (files: Files, changed: ReadonlySet<string>) => Result.Result<readonly FileChange[], E>

interface Transaction<E, Denied, A, R> {
  readonly call: FileCall
  /** The open folder, which may itself be moved meanwhile. */
  readonly directory: string
  /** All that the plan may read or change. */
  readonly paths: readonly string[]
  readonly plan: Plan<E>
  readonly agree: (proposed: readonly FileChange[]) => Effect.Effect<void, Denied, R>
  /** Puts the files in place, and does what else has to be done before others may touch them. */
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
  // The change under one name would be written over that under the other.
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
  const misnamed = proposed.find(({ path, after }) => !shown.has(path) && isText(after) && opensNever(path, after.text))
  if (misnamed !== undefined) {
    return yield* new TextFileError({
      message: `No program could open ${misnamed.path}: files of this type are not written as text. Write a text file, such as one in Markdown, and convert it with a command. Nothing was written.`
    })
  }
  yield* agree(proposed)
  const watch = yield* ToolWatch
  yield* watch.begins

  return yield* Effect.gen(function* () {
    // Folders move, and links are changed, while the user is asked.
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
        // Who changes a word in a text of others has not read the rest of it.
        yield* known.written(call, placeOf(path), changed.has(movedFrom) ? "" : yield* versionOf(path))
      }
    }).pipe(Effect.provideService(FSUtil, fs), Effect.ignore({ log: "Warn", message: "a file was not noted as known" }))
    watch.changes(places)
    const result = yield* apply(
      Effect.andThen(store(final, stored), note).pipe(Effect.provideService(FSUtil, fs)),
      final
    )
    // What was done besides, such as formatting, is the call's own work too.
    yield* note
    return result
  }).pipe(holding(places))
})

/** One holder for each real file of this process, whatever session or folder it comes from. */
const locks = KeyedMutex.makeUnsafe<string>()

/** Everybody takes the locks in the same order, so that two who need the same files can't wait for each other. */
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

/** A patch may concern several files. */
const naming = (path: string) =>
  Effect.mapError((error: TextFileError) => new TextFileError({ message: `${path}: ${error.message}` }))

export const sameBytes = (one: Uint8Array | undefined, other: Uint8Array | undefined) =>
  one === undefined || other === undefined ? one === other : Buffer.compare(one, other) === 0

/** Puts all files in place; when one can't be written, those before it get back what they held. */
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
