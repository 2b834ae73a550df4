// Locks between processes that share a state folder. The process that creates a lock's folder has the lock.

import { randomUUID } from "node:crypto"
import { mkdirSync, readFileSync, renameSync, statSync, utimes, writeFileSync } from "node:fs"
import { hostname } from "node:os"
import { dirname, join } from "node:path"
import { Effect, Random, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { removeSync } from "#common/node/file-in-use.ts"
import { isLocked, lockFile } from "#common/node/lock-file.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { isFileInUse, retryWhileInUse } from "#server/runtime/file/file-in-use.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"

/** The lock could not be acquired in time, or was lost. */
export class FlockError extends Schema.TaggedError<FlockError>()("FlockError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

interface LockOptions {
  /** The folder for the lock. Defaults to "locks" in the state folder. */
  readonly dir?: string
  /** The lock is considered abandoned if its heartbeat is older than this. */
  readonly staleMs?: number
  readonly timeoutMs?: number
  /** The first and the longest pause between two attempts. */
  readonly baseDelayMs?: number
  readonly maxDelayMs?: number
  /** Runs before each pause. */
  readonly onWait?: (wait: Wait) => Effect.Effect<void>
}

interface Wait {
  readonly key: string
  readonly attempt: number
  readonly delay: number
  readonly waited: number
}

/** Queues the fibers of this process, so that only one at a time tries to acquire the lock. */
const mutex = KeyedMutex.makeUnsafe<string>()

/** Runs the operation with the lock of the key, exclusive among all fibers and processes. Waiting is interruptible. */
const withLock = <A, E, R>(
  key: string,
  operation: Effect.Effect<A, E, R>,
  options: LockOptions = {}
): Effect.Effect<A, E | FlockError, R> =>
  mutex.withLock(folderOf(key, options))(
    Effect.uninterruptibleMask((restore) =>
      Effect.flatMap(acquire(key, options, restore), (lock) => Effect.onExit(restore(operation), () => lock.release))
    )
  )

/** Holds the lock until the caller's scope closes. */
const effect = (key: string, options: LockOptions = {}) =>
  Effect.uninterruptibleMask((restore) =>
    Effect.flatMap(acquire(key, options, restore), (lock) => Effect.addFinalizer(() => Effect.orDie(lock.release)))
  )

export const Flock = { withLock, effect }

const acquire = Effect.fn("Flock.acquire")(function* (
  key: string,
  options: LockOptions,
  restore: (pause: Effect.Effect<void>) => Effect.Effect<void>
) {
  const { staleMs = 60_000, timeoutMs = 300_000, baseDelayMs = 100, maxDelayMs = 2000, onWait } = options
  const folder = folderOf(key, options)
  yield* attempt(() => mkdirSync(dirname(folder), { recursive: true, mode: 0o700 }))
  const deadline = performance.now() + timeoutMs
  let looksAbandoned = false
  for (let count = 1, waited = 0; ; count++) {
    if (looksAbandoned) yield* attempt(() => clearAbandoned(folder, staleMs))
    const token = yield* attempt(() => createLockFolder(folder))
    if (token !== undefined) return keepLock(folder, token, staleMs)
    if (performance.now() > deadline) return yield* new FlockError({ message: `Timed out waiting for lock: ${key}` })

    // A lock is only broken at the next attempt: after the computer has slept, the owner first renews its heartbeat.
    looksAbandoned = yield* attempt(() => isAbandoned(folder, staleMs))
    const delay = Math.round(
      Math.min(baseDelayMs * 1.7 ** (count - 1), maxDelayMs) * (0.7 + 0.6 * (yield* Random.next))
    )
    const reported = onWait?.({ key, attempt: count, delay, waited }) ?? Effect.void
    yield* restore(Effect.andThen(reported, Effect.sleep(delay)))
    waited += delay
  }
})

const folderOf = (key: string, { dir = join(Path.state, "locks") }: LockOptions) => join(dir, `${Hash.fast(key)}.lock`)

function keepLock(folder: string, token: string, staleMs: number) {
  const presence = lockOwnerFile(folder)
  const touchHeartbeat = () => utimes(join(folder, "heartbeat"), new Date(), new Date(), () => {})
  const heartbeat = setInterval(touchHeartbeat, Math.max(100, staleMs / 3)).unref()
  const releaseFolder = attempt(() => {
    clearInterval(heartbeat)
    // Windows can't move a folder that contains an open file.
    presence?.[Symbol.dispose]()
    return release(folder, token)
  })
  // The lock is released before this, even if another program prevents the folder's deletion.
  const remove = (renamedFolder: string) =>
    Effect.ignore(
      attempt(() => removeFolder(renamedFolder)),
      { log: "Warn" }
    )
  return { release: Effect.flatMap(retryWhileInUse(releaseFolder), remove) }
}

/** Locks a file, which shows that the owner is alive even if its heartbeat is late after the computer has slept. */
function lockOwnerFile(folder: string) {
  try {
    return lockFile(join(folder, "owner"))
  } catch {
    // Some network drives don't support file locks. Then only the heartbeat is used.
    return undefined
  }
}

const attempt = <A>(work: () => A) =>
  Effect.try({
    try: work,
    catch: (cause) => new FlockError({ message: errorMessage(cause), cause })
  })

/** Returns the token of the new owner, or undefined if the lock is taken. */
function createLockFolder(folder: string) {
  if (!makeFolder(folder)) return undefined
  const token = randomUUID()
  const owner = { token, pid: process.pid, hostname: hostname(), createdAt: new Date().toISOString() }
  createInLock(folder, "heartbeat", "")
  createInLock(folder, "meta.json", JSON.stringify(owner, null, 2))
  return token
}

/** Removes the lock if it can't be completed, for example on a full disk. It would block others until it is stale. */
function createInLock(folder: string, name: string, text: string) {
  try {
    writeFileSync(join(folder, name), text, { flag: "wx" })
  } catch (cause) {
    removeFolder(folder)
    if (!hasCode(cause, "EEXIST")) throw cause
    throw new Error(`Lock acquired but ${name} already existed (possible compromise).`, { cause })
  }
}

/** Only one process at a time may remove a lock. A slower one could remove the lock of the next owner. */
function clearAbandoned(folder: string, staleMs: number) {
  const breaker = `${folder}.breaker`
  if (!makeFolder(breaker)) {
    if (isStale(staleMs, breaker)) removeFolder(breaker)
    return
  }
  try {
    if (isAbandoned(folder, staleMs)) removeFolder(folder)
  } finally {
    removeFolder(breaker)
  }
}

/** Returns the renamed folder, which still has to be deleted. */
function release(folder: string, token: string) {
  assertOwner(folder, token)
  // Checked again after renaming, so that another owner's lock is never deleted.
  const renamedFolder = `${folder}.${token}`
  renameSync(folder, renamedFolder)
  try {
    assertOwner(renamedFolder, token)
  } catch (error) {
    renameSync(renamedFolder, folder)
    throw error
  }
  return renamedFolder
}

function assertOwner(folder: string, token: string) {
  const owner = readOwner(folder)
  if (isRecord(owner) && owner["token"] === token) return
  throw new Error("Refusing to release: lock token mismatch (not the owner).")
}

function readOwner(folder: string): unknown {
  try {
    return JSON.parse(readFileSync(join(folder, "meta.json"), "utf8"))
  } catch (cause) {
    const isMissing = hasCode(cause, "ENOENT") || hasCode(cause, "ENOTDIR")
    if (!isMissing && !(cause instanceof SyntaxError)) throw cause
    throw new Error(`Refusing to release: lock is compromised (metadata ${isMissing ? "missing" : "invalid"}).`, {
      cause
    })
  }
}

const isAbandoned = (folder: string, staleMs: number) =>
  isStale(staleMs, join(folder, "heartbeat"), join(folder, "meta.json"), folder) && !isLocked(join(folder, "owner"))

/** Checks the first file that exists. */
function isStale(staleMs: number, ...files: readonly string[]) {
  const file = files.map((path) => statSync(path, { throwIfNoEntry: false })).find((stat) => stat !== undefined)
  return file !== undefined && Date.now() - file.mtimeMs > staleMs
}

function makeFolder(folder: string) {
  try {
    mkdirSync(folder, { mode: 0o700 })
    return true
  } catch (error) {
    // On Windows, deleting the last owner's folder can take a moment.
    if (hasCode(error, "EEXIST") || isFileInUse(error as Error)) return false
    throw error
  }
}

const removeFolder = (folder: string) => removeSync(folder, { recursive: true })

const hasCode = (error: unknown, code: string) => isRecord(error) && error["code"] === code
