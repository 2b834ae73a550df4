// Locks that all servers with one state folder share: whoever makes the folder of a lock holds it.

import { randomUUID } from "node:crypto"
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, utimes, writeFileSync } from "node:fs"
import { hostname } from "node:os"
import { dirname, join } from "node:path"
import { Effect, Random, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { errorMessage } from "#server/runtime/error-text.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"

/** The lock could not be had in time, or was lost while it was held. */
export class FlockError extends Schema.TaggedError<FlockError>()("FlockError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

/** An owner that has given no sign of life for so long counts as dead. */
const staleMs = 60_000
const timeoutMs = 300_000

/** The fibers of this process queue here; only the first of them asks the file system. */
const mutex = KeyedMutex.makeUnsafe<string>()

/** Runs the operation while no other fiber and no other process holds the lock of the key. */
const withLock = <A, E, R>(key: string, operation: Effect.Effect<A, E, R>): Effect.Effect<A, E | FlockError, R> =>
  mutex.withLock(key)(
    Effect.uninterruptibleMask((restore) =>
      Effect.gen(function* () {
        const folder = join(Path.state, "locks", `${Hash.fast(key)}.lock`)
        const token = yield* acquire(key, folder, (pauseMs) => restore(Effect.sleep(pauseMs)))
        const heartbeat = setInterval(() => {
          const now = new Date()
          utimes(join(folder, "heartbeat"), now, now, () => {})
        }, staleMs / 3)
        heartbeat.unref()
        return yield* Effect.onExit(restore(operation), () => {
          clearInterval(heartbeat)
          return attempt(() => release(folder, token))
        })
      })
    )
  )

export const Flock = { withLock }

const acquire = Effect.fnUntraced(function* (
  key: string,
  folder: string,
  pause: (pauseMs: number) => Effect.Effect<void>
) {
  yield* attempt(() => mkdirSync(dirname(folder), { recursive: true, mode: 0o700 }))
  let looksAbandoned = false
  const deadline = performance.now() + timeoutMs
  for (let pauseMs = 100; performance.now() < deadline; pauseMs = Math.min(pauseMs * 1.7, 2000)) {
    const token = yield* attempt(() => claim(folder, looksAbandoned))
    if (token !== undefined) return token
    // It takes a second look to break a lock: after the computer has slept, its owner shows up a moment later.
    looksAbandoned = yield* attempt(() => isAbandoned(folder))
    yield* pause(pauseMs * (0.7 + 0.6 * (yield* Random.next)))
  }
  return yield* new FlockError({ message: `Timed out waiting for lock: ${key}` })
})

const attempt = <A>(work: () => A) =>
  Effect.try({
    try: work,
    catch: (cause) => new FlockError({ message: errorMessage(cause), cause })
  })

/** The token of the new owner; nothing when somebody else has the lock. */
const claim = (folder: string, breakIt: boolean) => {
  if (!makeFolder(folder)) {
    if (!breakIt) return undefined
    clearAbandoned(folder)
    if (!makeFolder(folder)) return undefined
  }
  const token = randomUUID()
  const owner = { token, pid: process.pid, hostname: hostname(), createdAt: new Date().toISOString() }
  createInLock(folder, "heartbeat", "")
  createInLock(folder, "meta.json", JSON.stringify(owner, null, 2))
  return token
}

/** A lock that cannot be finished, as on a full disk, is taken back: else everybody would wait until it is stale. */
const createInLock = (folder: string, name: string, text: string) => {
  try {
    writeFileSync(join(folder, name), text, { flag: "wx" })
  } catch (cause) {
    removeFolder(folder)
    if (!hasCode(cause, "EEXIST")) throw cause
    throw new Error(`Lock acquired but ${name} already existed (possible compromise).`, { cause })
  }
}

/** One process at a time: a slower one would clear away the lock that the first one's successor has just taken. */
const clearAbandoned = (folder: string) => {
  const breaker = `${folder}.breaker`
  if (!makeFolder(breaker)) {
    if (isStale(breaker)) removeFolder(breaker)
    return
  }
  try {
    if (isAbandoned(folder)) removeFolder(folder)
  } finally {
    removeFolder(breaker)
  }
}

const release = (folder: string, token: string) => {
  assertOwner(folder, token)
  // Looked at again once nobody else can reach it, so that a successor's lock is never deleted.
  const aside = `${folder}.${token}`
  renameSync(folder, aside)
  try {
    assertOwner(aside, token)
  } catch (error) {
    renameSync(aside, folder)
    throw error
  }
  removeFolder(aside)
}

const assertOwner = (folder: string, token: string) => {
  const owner = readOwner(folder)
  if (isRecord(owner) && owner["token"] === token) return
  throw new Error("Refusing to release: lock token mismatch (not the owner).")
}

const readOwner = (folder: string): unknown => {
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

const isAbandoned = (folder: string) => isStale(join(folder, "heartbeat"), join(folder, "meta.json"), folder)

/** Judged by the first of the files that is there. */
const isStale = (...files: ReadonlyArray<string>) => {
  const file = files.map((path) => statSync(path, { throwIfNoEntry: false })).find((stat) => stat !== undefined)
  return file !== undefined && Date.now() - file.mtimeMs > staleMs
}

const makeFolder = (folder: string) => {
  try {
    mkdirSync(folder, { mode: 0o700 })
    return true
  } catch (error) {
    if (hasCode(error, "EEXIST")) return false
    throw error
  }
}

const removeFolder = (folder: string) => rmSync(folder, { recursive: true, force: true })

const hasCode = (error: unknown, code: string) => isRecord(error) && error["code"] === code
