// A lock between processes: the process that creates the directory holds it. File operations are synchronous, so that a
// process that exits can't leave a lock without an owner record.

import { AsyncLocalStorage } from "node:async_hooks"
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { uptime } from "node:os"
import { dirname, join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { isRecord, parseJson } from "#common/json.ts"
import { isFileInUse, removeSync } from "#common/node/file-in-use.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"
import { errorCode, makePrivateDirectory } from "#desktop/cloud/private-file.ts"

interface LockOptions {
  waitMs: number
  /** The age at which a lock without a process id counts as abandoned. */
  unnamedLimitMs?: number
  /** Returns the error for a lock that was not free within `waitMs`. */
  busyError: () => Error
  /** Cancels the waiting, but not the work. */
  signal?: AbortSignal | undefined
}

const POLL_MS = 50
const UNNAMED_LOCK_LIMIT_MS = 300_000
/** The same for the second lock, under which an abandoned lock is removed. That takes only a moment. */
const UNNAMED_BREAK_LIMIT_MS = 10_000

/**
 * For each lock, a promise that settles when all callers of this process are done with it. It keeps them in order,
 * which polling alone doesn't.
 */
const queues = new Map<string, Promise<unknown>>()
const heldLocks = new AsyncLocalStorage<readonly { lock: string; isHeld: boolean }[]>()

interface Owner {
  /** Undefined if the holder has not written its record yet. */
  pid: number | undefined
  startedAt: number
}

const OWNER_FILE = "owner.json"

/** Start times are computed from uptimes, which are not precise. */
const CLOCK_SLACK_MS = 2_000
const MS_PER_TICK = 10

export async function withLock<Result>(lock: string, options: LockOptions, work: () => Promise<Result>) {
  const outer = heldLocks.getStore()?.filter(({ isHeld }) => isHeld) ?? []
  if (outer.some((hold) => hold.lock === lock)) throw new Error(`The lock ${lock} is not re-entrant`)

  const { previousWork, leave } = joinQueue(lock)
  try {
    const owner = await acquire(lock, previousWork, options)
    const hold = { lock, isHeld: true }
    try {
      return await heldLocks.run([...outer, hold], work)
    } finally {
      // Timers that the work has started keep this context, and may take the lock again later.
      hold.isHeld = false
      removeIfOwnedBy(owner, lock)
    }
  } finally {
    leave()
  }
}

function joinQueue(lock: string) {
  const previousWork = queues.get(lock) ?? Promise.resolve()
  const turn = Promise.withResolvers<void>()
  // A caller that gives up must not let the next one overtake those ahead.
  const end = previousWork.then(() => turn.promise)
  queues.set(lock, end)
  void end.then(() => queues.get(lock) === end && queues.delete(lock))
  return { previousWork, leave: turn.resolve }
}

async function acquire(lock: string, previousWork: Promise<unknown>, options: LockOptions) {
  const { waitMs, busyError, signal, unnamedLimitMs = UNNAMED_LOCK_LIMIT_MS } = options
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(busyError()), waitMs)
  const waitSignal = signal ? AbortSignal.any([signal, limit.signal]) : limit.signal
  try {
    await withinDeadline(previousWork, waitSignal)
    makePrivateDirectory(dirname(lock))
    while (true) {
      const owner = tryToTake(lock, unnamedLimitMs)
      if (owner) return owner
      await withinDeadline(sleep(POLL_MS), waitSignal)
    }
  } finally {
    clearTimeout(timer)
  }
}

/** Returns undefined while another process holds the lock or has a file in it open. */
function tryToTake(lock: string, unnamedLimitMs: number) {
  try {
    return take(lock) ?? (breakIfStale(lock, unnamedLimitMs) ? take(lock) : undefined)
  } catch (error) {
    if (isFileInUse(error)) return undefined
    throw error
  }
}

function take(lock: string): Owner | undefined {
  try {
    mkdirSync(lock, { mode: 0o700 })
  } catch (error) {
    if (errorCode(error) === "EEXIST") return undefined
    throw error
  }
  const owner = { pid: process.pid, startedAt: Date.now() }
  try {
    writeFileSync(join(lock, OWNER_FILE), JSON.stringify(owner), { flag: "wx", mode: 0o600 })
    return owner
  } catch (error) {
    remove(lock)
    throw error
  }
}

/**
 * Removes an abandoned lock. This needs a second lock: otherwise, if two processes see the same dead owner, the slower
 * one would remove the new lock of the faster one.
 */
function breakIfStale(lock: string, unnamedLimitMs: number) {
  const owner = ownerOf(lock)
  if (!owner || !isAbandoned(owner, unnamedLimitMs)) return false
  const removalLock = `${lock}.break`
  const removalOwner = take(removalLock)
  if (!removalOwner) {
    const other = ownerOf(removalLock)
    if (other && isAbandoned(other, UNNAMED_BREAK_LIMIT_MS)) removeIfOwnedBy(other, removalLock)
    return false
  }
  try {
    removeIfOwnedBy(owner, lock)
    return true
  } finally {
    removeIfOwnedBy(removalOwner, removalLock)
  }
}

function removeIfOwnedBy(owner: Owner, lock: string) {
  if (isSameOwner(owner, ownerOf(lock))) remove(lock)
}

const remove = (lock: string) => removeSync(lock, { recursive: true })

/** Returns undefined if the lock is free. */
function ownerOf(lock: string): Owner | undefined {
  const file = join(lock, OWNER_FILE)
  const record = parseJson(readText(file))
  const { pid, startedAt } = isRecord(record) ? record : {}
  const isNamed = typeof pid === "number" && Number.isInteger(pid) && pid > 0
  if (isNamed && typeof startedAt === "number") return { pid, startedAt }
  const stats = statSync(isNamed ? file : lock, { throwIfNoEntry: false })
  return stats && { pid: isNamed ? pid : undefined, startedAt: stats.mtimeMs }
}

const isSameOwner = (one: Owner, other: Owner | undefined) =>
  one.pid === other?.pid && one.startedAt === other?.startedAt

function isAbandoned({ pid, startedAt }: Owner, unnamedLimitMs: number) {
  const bootedAt = Date.now() - uptime() * 1000
  if (startedAt < bootedAt - CLOCK_SLACK_MS) return true
  if (pid === undefined) return Date.now() - startedAt > unnamedLimitMs
  if (!isRunning(pid)) return true
  // Process ids are reused: if the process started after the lock was taken, it is another one.
  const processStartedAt = bootedAt + sinceBootMs(pid)
  // In a container, the uptime and the start times may count from different moments. A start time in the future shows
  // that, and is ignored.
  return processStartedAt <= Date.now() + CLOCK_SLACK_MS && startedAt < processStartedAt - CLOCK_SLACK_MS
}

export function isRunning(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** Returns how long after the boot the process started, or 0 on systems without /proc. */
function sinceBootMs(pid: number) {
  const stat = readText(`/proc/${pid}/stat`)
  // The program's name is in parentheses and may contain spaces, so the fields are counted from the last one.
  // `starttime` is the twentieth.
  return Number(stat.slice(stat.lastIndexOf(")") + 2).split(" ")[19] ?? 0) * MS_PER_TICK
}

function readText(file: string) {
  try {
    return readFileSync(file, "utf8")
  } catch {
    return ""
  }
}
