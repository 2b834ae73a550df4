// Replaces a file so that a crash leaves either the old or the new content.

import { dirname, join, resolve } from "node:path"
import { Effect, FileSystem, Option, PlatformError } from "effect"
import { MAX_NAME_LENGTH } from "#common/file-name/windows-name.ts"
import { exchange, type Expected } from "#server/runtime/file/exchange.ts"
import { copyWithFinderTags } from "#server/runtime/file/finder-tags.ts"
import { hasModes } from "#server/runtime/file/mode.ts"
import { findInvalidName } from "#server/runtime/file/path.ts"
import { describeCause, systemError } from "#server/runtime/file/system-error.ts"
import { isAbandoned, isTemporary, mayHoldOriginals, temporaryName } from "#server/runtime/file/temporary-name.ts"

type FileEffect<A> = Effect.Effect<A, PlatformError.PlatformError>
type FileInfo = FileSystem.File.Info

const permissions = 0o7777

interface ReplaceOptions {
  readonly mode?: number | undefined
  /** The content that the file has to have. If another program has changed it, nothing is written. */
  readonly expected?: Expected
}

/** Returns false if the file isn't as expected. */
export const replaceFile = (
  fs: FileSystem.FileSystem,
  path: string,
  content: Uint8Array,
  { mode: explicitMode, expected }: ReplaceOptions = {}
): FileEffect<boolean> =>
  Effect.gen(function* () {
    const invalidName = findInvalidName(path)
    if (invalidName !== undefined) return yield* Effect.fail(invalidNameError(path, invalidName))
    const file = yield* linkTarget(fs, path)
    yield* removeLeftovers(fs, dirname(file))
    const old = yield* fs.stat(file).pipe(Effect.catchReason("PlatformError", "NotFound", () => Effect.undefined))
    if (old === undefined) {
      yield* fs.makeDirectory(dirname(file), { recursive: true })
      return yield* moveIntoPlace(fs, { file, content, mode: explicitMode, expected })
    }
    if (old.type !== "File") return yield* Effect.as(fs.writeFile(file, content), true)

    // Checked here, because a read-only file could be replaced by moving another one over it.
    yield* fs.access(file, { writable: true })
    const writeInPlace = Effect.tap(overwrite(fs, file, content, expected), (isDone) =>
      explicitMode === undefined || !hasModes || !isDone ? Effect.void : fs.chmod(file, explicitMode)
    )
    const hasOtherNames = Option.getOrElse(old.nlink, () => 1n) > 1n
    if (hasOtherNames) return yield* writeInPlace
    // Written in place if the folder is read-only, the owner can't be kept, or another program is using the file.
    return yield* moveIntoPlace(fs, {
      file,
      content,
      old,
      mode: explicitMode ?? old.mode & permissions,
      expected
    }).pipe(Effect.catchReasons("PlatformError", { PermissionDenied: () => writeInPlace, Busy: () => writeInPlace }))
  }).pipe(
    Effect.mapError((error) => describeError(path, error)),
    Effect.uninterruptible
  )

const invalidNameError = (path: string, name: string) =>
  PlatformError.systemError({
    _tag: "InvalidData",
    module: "FileSystem",
    method: "writeFile",
    pathOrDescriptor: path,
    cause: new Error(
      name.length > MAX_NAME_LENGTH
        ? `The name "${name.slice(0, 20)}…" has ${name.length} characters. Windows allows ${MAX_NAME_LENGTH}`
        : `Windows has no files of the name "${name}"`
    )
  })

/** Deletes the file if it has the expected content. Returns false otherwise. */
export const removeUnchanged = (path: string, expected: Expected) => exchangeFile({ file: path, expected })

interface Replacement {
  readonly file: string
  readonly content: Uint8Array
  readonly old?: FileInfo
  readonly mode: number | undefined
  readonly expected: Expected | undefined
}

function moveIntoPlace(
  fs: FileSystem.FileSystem,
  { file, content, old, mode, expected }: Replacement
): FileEffect<boolean> {
  const temporary = join(dirname(file), temporaryName())
  const remove = Effect.ignore(fs.remove(temporary, { force: true }))
  return Effect.gen(function* () {
    if (old !== undefined) yield* Effect.promise(() => copyWithFinderTags(file, temporary))
    const temporaryInfo = yield* writeNew(fs, temporary, content, mode)
    if (old !== undefined && !sameOwner(temporaryInfo, old)) {
      yield* fs.chown(temporary, Option.getOrThrow(old.uid), Option.getOrThrow(old.gid))
    }
    // Called only if the mode differs, because it always fails on some USB drives.
    if (hasModes && mode !== undefined && (temporaryInfo.mode & permissions) !== mode) yield* fs.chmod(temporary, mode)
    if (expected === undefined) return yield* Effect.as(fs.rename(temporary, file), true)
    const isDone = yield* exchangeFile({ file, expected, next: { content, temporary } })
    if (!isDone) yield* remove
    return isDone
  }).pipe(Effect.onError(() => remove))
}

const exchangeFile = (input: Parameters<typeof exchange>[0]) =>
  Effect.tryPromise({ try: () => exchange(input), catch: systemError("exchange", input.file) })

const sweptFolders = new Set<string>()

/** Deletes temporary files that a crash has left in the folder, because they may contain credentials. */
const removeLeftovers = (fs: FileSystem.FileSystem, folder: string) =>
  Effect.gen(function* () {
    if (sweptFolders.has(folder)) return
    sweptFolders.add(folder)
    for (const name of yield* fs.readDirectory(folder)) {
      if (!isTemporary(name) || mayHoldOriginals(name)) continue
      const { mtime } = yield* fs.stat(join(folder, name))
      if (Option.exists(mtime, (time) => isAbandoned(name, time.getTime()))) yield* fs.remove(join(folder, name))
    }
  }).pipe(Effect.ignore)

const writeNew = (fs: FileSystem.FileSystem, path: string, content: Uint8Array, mode: number | undefined) =>
  Effect.gen(function* () {
    const file = yield* fs.open(path, { flag: "w", ...(mode !== undefined && { mode }) })
    yield* file.writeAll(content)
    yield* sync(file)
    return yield* file.stat
  }).pipe(Effect.scoped)

/** Without `fsync`, a power cut can leave the file empty. Some network drives don't support it. */
const sync = (file: FileSystem.File) =>
  Effect.catchIf(
    file.sync,
    ({ cause }) => ["EINVAL", "ENOSYS", "ENOTSUP"].includes((cause as NodeJS.ErrnoException | undefined)?.code ?? ""),
    () => Effect.void
  )

const sameOwner = (one: FileInfo, other: FileInfo) =>
  Option.getOrUndefined(one.uid) === Option.getOrUndefined(other.uid) &&
  Option.getOrUndefined(one.gid) === Option.getOrUndefined(other.gid)

/** Writes in place. Restores the old content if writing fails, for example on a full disk. */
function overwrite(
  fs: FileSystem.FileSystem,
  path: string,
  content: Uint8Array,
  expected: Expected | undefined
): FileEffect<boolean> {
  const write = (bytes: Uint8Array) =>
    Effect.gen(function* () {
      const file = yield* fs.open(path, { flag: "r+" })
      yield* file.writeAll(bytes)
      yield* file.truncate(bytes.length)
      yield* sync(file)
    }).pipe(Effect.scoped)
  return Effect.gen(function* () {
    const old = yield* fs.readFile(path)
    if (expected !== undefined && (expected === "no file" || !Buffer.from(old).equals(expected))) return false
    yield* Effect.tapError(write(content), () =>
      Effect.catch(write(old), (error) => Effect.logError("could not restore a file", { path, error: error.message }))
    )
    return true
  })
}

/** Follows links, also to a file that doesn't exist yet. */
const linkTarget = (fs: FileSystem.FileSystem, path: string): FileEffect<string> =>
  fs.realPath(path).pipe(
    Effect.catchReason("PlatformError", "NotFound", () =>
      Effect.matchEffect(fs.readLink(path), {
        onFailure: () => Effect.succeed(path),
        onSuccess: (target) =>
          Effect.flatMap(fs.realPath(dirname(path)), (folder) => linkTarget(fs, resolve(folder, target)))
      })
    )
  )

/** Replaces the path of the temporary file in the error by the real one, and adds the system's message. */
function describeError(path: string, error: PlatformError.PlatformError) {
  const { reason, cause } = error
  if (reason._tag === "BadArgument") return error
  const description = describeCause(cause)
  const { _tag, module, method } = reason
  return PlatformError.systemError({ _tag, module, method, pathOrDescriptor: path, cause, description })
}
