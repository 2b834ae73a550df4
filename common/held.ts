// Windows refuses to open, make, move or delete what another program looks into or is just replacing. Virus scanners look
// into every new file.

import { type PathLike, renameSync } from "node:fs"
import { rename } from "node:fs/promises"
import { setTimeout as sleep } from "node:timers/promises"

const REFUSALS = new Set(["EACCES", "EBUSY", "ENOTEMPTY", "EPERM"])
const PAUSE_MS = 50
const RETRIES = 40
/** The whole process stands still meanwhile. */
const SYNC_RETRIES = 10

/** Whether the system may allow it a moment later. */
export const isHeld = (error: unknown, platform = process.platform) =>
  platform === "win32" && REFUSALS.has((error as NodeJS.ErrnoException).code ?? "")

/** Tries for two seconds. Then it fails as it did before. */
export async function whenReleased<Result>(work: () => Promise<Result>, platform = process.platform) {
  for (let left = RETRIES; ; left--) {
    try {
      return await work()
    } catch (error) {
      if (!isHeld(error, platform) || left === 0) throw error
    }
    await sleep(PAUSE_MS)
  }
}

/** Node's `rename` with that patience. */
export const move = (from: PathLike, to: PathLike) => whenReleased(() => rename(from, to))

/** For what must be done before anything else goes on. Tries for half a second. */
export function whenReleasedSync<Result>(work: () => Result, platform = process.platform) {
  for (let left = SYNC_RETRIES; ; left--) {
    try {
      return work()
    } catch (error) {
      if (!isHeld(error, platform) || left === 0) throw error
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
  }
}

export const moveSync = (from: PathLike, to: PathLike) => whenReleasedSync(() => renameSync(from, to))
