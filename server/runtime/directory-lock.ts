// Locks that all servers with one state folder share: whoever makes the folder of a lock holds it.

import { randomUUID } from "node:crypto"
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, utimes, writeFileSync } from "node:fs"
import { hostname } from "node:os"
import { dirname, join } from "node:path"
import { Effect, Random, Schema } from "effect"
import { isRecord } from "#common/json.ts"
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
  let waitedMs = 0
  for (let pauseMs = 100; waitedMs < timeoutMs; pauseMs = Math.min(pauseMs * 1.7, 2000)) {
    const token = yield* attempt(() => claim(folder, looksAbandoned))
    if (token !== undefined) return token
    // It takes a second look to break a lock: after the computer has slept, its owner shows up a moment later.
    looksAbandoned = yield* attempt(() => isAbandoned(folder))
    yield* pause(pauseMs * (0.7 + 0.6 * (yield* Random.next)))
    waitedMs += pauseMs
  }
  return yield* new FlockError({ message: `Timed out waiting for lock: ${key}` })
})

const attempt = <A>(work: () => A) =>
  Effect.try({
    try: work,
    catch: (cause) => new FlockError({ message: cause instanceof Error ? cause.message : String(cause), cause })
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
  writeFileSync(join(folder, "heartbeat"), "", { flag: "wx" })
  writeFileSync(join(folder, "meta.json"), JSON.stringify(owner, null, 2), { flag: "wx" })
  return token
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
  const aside = `${folder}.${token}`
  if (ownerOf(folder)?.["token"] === token) {
    // Looked at again once nobody else can reach it, so that a successor's lock is never deleted.
    renameSync(folder, aside)
    if (ownerOf(aside)?.["token"] === token) return removeFolder(aside)
    renameSync(aside, folder)
  }
  throw new Error("Refusing to release: lock token mismatch (not the owner).")
}

const isAbandoned = (folder: string) => {
  const owner = ownerOf(folder)
  if (owner?.["hostname"] === hostname() && !isRunning(Number(owner["pid"]))) return true
  return isStale(join(folder, "heartbeat"), join(folder, "meta.json"), folder)
}

/** Judged by the first of the files that is there. */
const isStale = (...files: ReadonlyArray<string>) => {
  const file = files.map((path) => statSync(path, { throwIfNoEntry: false })).find((stat) => stat !== undefined)
  return file !== undefined && Date.now() - file.mtimeMs > staleMs
}

/** Nothing as long as the owner has not written its name, or when the lock is gone. */
const ownerOf = (folder: string) => {
  try {
    const owner: unknown = JSON.parse(readFileSync(join(folder, "meta.json"), "utf8"))
    return isRecord(owner) ? owner : undefined
  } catch {
    return undefined
  }
}

const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return !hasCode(error, "ESRCH")
  }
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
