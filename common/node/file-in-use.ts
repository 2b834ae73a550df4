// Windows refuses to open, create, move or delete a file that another program is using. Virus scanners use every new
// file for a moment, so these operations are retried.

import { closeSync, openSync, type PathLike, renameSync, type RmOptions, rmSync } from "node:fs"
import { rename, rm } from "node:fs/promises"
import { setTimeout as sleep } from "node:timers/promises"

const IN_USE_CODES = new Set(["EACCES", "EBUSY", "ENOTEMPTY", "EPERM"])
const PAUSE_MS = 50
/** A limit of time, not of retries: each can take long on a busy computer. */
const LIMIT_MS = 2000
/** Shorter, because these retries block the whole process. */
const SYNC_LIMIT_MS = 500

/** Whether a retry may succeed. */
export const isFileInUse = (error: unknown, platform = process.platform) =>
  platform === "win32" && IN_USE_CODES.has((error as NodeJS.ErrnoException).code ?? "")

/** Whether another program, such as Word, has the file open, and not only for a moment. `error` comes after the retries. */
export const isOpenElsewhere = (error: unknown, platform = process.platform) =>
  platform === "win32" && (error as NodeJS.ErrnoException | undefined)?.code === "EBUSY"

/** Retries for two seconds after the first failure, and then fails with the last error. */
export async function retryWhileInUse<Result>(work: () => Promise<Result>, platform = process.platform) {
  for (let end = Infinity; ;) {
    try {
      return await work()
    } catch (error) {
      if (!isFileInUse(error, platform) || performance.now() > end) throw error
      end = Math.min(end, performance.now() + LIMIT_MS)
    }
    await sleep(PAUSE_MS)
  }
}

/** Node's `rename` with these retries. */
export const move = (from: PathLike, to: PathLike) => retryWhileInUse(() => rename(from, to))

/** Deletes a file, with these retries. Succeeds if there is none. */
export const remove = (path: PathLike) => retryWhileInUse(() => rm(path, { force: true }))

/**
 * Fails with "EBUSY" if another program has the file open in such a way that Windows can neither move nor delete it. Call
 * it before the file gets a second name: that could not be removed again either.
 */
export function requireMovable(file: PathLike, platform = process.platform) {
  if (platform === "win32") renameSync(file, file)
}

/** Whether another program keeps the file open in such a way that Windows lets nobody replace it or write to it. */
export async function isLocked(file: PathLike) {
  if (process.platform !== "win32") return false
  const tryFile = async () => {
    try {
      requireMovable(file)
    } catch {
      closeSync(openSync(file, "r+"))
    }
  }
  return retryWhileInUse(tryFile).then(
    () => false,
    (error: unknown) => isOpenElsewhere(error)
  )
}

/** A synchronous version, which retries for half a second. */
export function retryWhileInUseSync<Result>(work: () => Result, platform = process.platform) {
  for (let end = Infinity; ;) {
    try {
      return work()
    } catch (error) {
      if (!isFileInUse(error, platform) || performance.now() > end) throw error
      end = Math.min(end, performance.now() + SYNC_LIMIT_MS)
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
  }
}

export const moveSync = (from: PathLike, to: PathLike) => retryWhileInUseSync(() => renameSync(from, to))

/** On Windows, Node's `rmSync` fails at once if a file is in use, whatever its `maxRetries`. Elsewhere, that works. */
export const removeSync = (path: PathLike, options: Pick<RmOptions, "recursive"> = {}) =>
  retryWhileInUseSync(() => rmSync(path, { ...options, force: true, maxRetries: 5, retryDelay: 10 }))
