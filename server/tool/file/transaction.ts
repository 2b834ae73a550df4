// Changes several files at once, or none of them, while nobody else in this process changes one.

import { Effect, type PlatformError, type Result } from "effect"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { landing } from "#server/tool/external-directory.ts"
import { type FileChange, type FileContent, type Files, isText } from "#server/tool/file/change.ts"
import { opensNever } from "#server/tool/file/kind.ts"
import { decode, encode, TextFileError } from "#server/tool/file/text.ts"

/**
 * Works out the changes. It is called a second time when the files have changed while the user was asked: the changes
 * are then made to what is there now, or refused.
 */
export type Plan<E> = (files: Files, changedMeanwhile: boolean) => Result.Result<ReadonlyArray<FileChange>, E>

interface Transaction<E, Denied, A, R> {
  /** The open folder, which may itself be moved meanwhile. */
  readonly directory: string
  /** All that the plan may read or change. */
  readonly paths: ReadonlyArray<string>
  readonly plan: Plan<E>
  readonly agree: (proposed: ReadonlyArray<FileChange>) => Effect.Effect<void, Denied, R>
  /** Puts the files in place, and does what else has to be done before others may touch them. */
  readonly apply: (
    store: Effect.Effect<void, TextFileError | PlatformError.PlatformError>,
    changes: ReadonlyArray<FileChange>
  ) => Effect.Effect<A, TextFileError | PlatformError.PlatformError, R>
}

export const changeFiles = Effect.fnUntraced(function* <E, Denied, A, R>({
  directory,
  paths,
  plan,
  agree,
  apply
}: Transaction<E, Denied, A, R>) {
  const fs = yield* FSUtil
  const places = yield* placesOf(paths)
  // The change under one name would be written over that under the other.
  const twin = paths.find((_, at) => places.indexOf(places[at]!) < at)
  if (twin !== undefined) {
    return yield* new TextFileError({
      message: `${twin} is another name of a file that is changed too. Use one name. Nothing was written.`
    })
  }
  const shown = yield* readAll(paths)
  const proposed = yield* Effect.fromResult(plan(yield* decodeAll(shown), false))
  const misnamed = proposed.find(({ path, after }) => !shown.has(path) && isText(after) && opensNever(path, after.text))
  if (misnamed !== undefined) {
    return yield* new TextFileError({
      message: `No program could open ${misnamed.path}: files of this type are not written as text. Write a text file, such as one in Markdown, and convert it with a command. Nothing was written.`
    })
  }
  yield* agree(proposed)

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
    const isAsShown = paths.every((path) => sameBytes(shown.get(path)?.bytes, stored.get(path)?.bytes))
    const final = isAsShown ? proposed : yield* Effect.fromResult(plan(yield* decodeAll(stored), true))
    return yield* apply(Effect.provideService(store(final, stored), FSUtil, fs), final)
  }).pipe(holding(places))
})

/** One holder for each real file of this process, whatever session or folder it comes from. */
const locks = KeyedMutex.makeUnsafe<string>()

/** Everybody takes the locks in the same order, so that two who need the same files can't wait for each other. */
export const holding =
  (keys: ReadonlyArray<string>) =>
  <A, E, R>(operation: Effect.Effect<A, E, R>) =>
    keys.toSorted().reduceRight((held, key) => locks.withLock(key)(held), operation)

interface StoredFile {
  readonly bytes: Uint8Array
  readonly mode: number | undefined
}
type StoredFiles = ReadonlyMap<string, StoredFile>

const placesOf = (paths: ReadonlyArray<string>) => Effect.promise(() => Promise.all(paths.map((path) => landing(path))))

const readAll = Effect.fnUntraced(function* (paths: ReadonlyArray<string>) {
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
const store = Effect.fnUntraced(function* (changes: ReadonlyArray<FileChange>, stored: StoredFiles) {
  const wanted = new Map<string, StoredFile | undefined>()
  for (const { path, movedFrom, after } of changes) {
    if (after === undefined) continue
    const mode = movedFrom === undefined ? undefined : stored.get(movedFrom)?.mode
    const bytes = isText(after) ? yield* encode(after.text, after.format).pipe(naming(path)) : after.bytes
    wanted.set(path, { bytes, mode })
  }
  for (const { path, movedFrom = path } of changes) if (!wanted.has(movedFrom)) wanted.set(movedFrom, undefined)

  const done: Array<string> = []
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
