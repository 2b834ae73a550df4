// Reads the owner of a lock, and checks whether that process can still release it.

import { readFileSync, statSync } from "node:fs"
import { uptime } from "node:os"
import { join } from "node:path"
import { isRecord, parseJson } from "#common/json.ts"

export interface Owner {
  /** Undefined if the holder has not written its record yet. */
  pid: number | undefined
  startedAt: number
}

export const OWNER_FILE = "owner.json"

/** Start times are computed from uptimes, which are not precise. */
const CLOCK_SLACK_MS = 2_000
const MS_PER_TICK = 10

/** Returns undefined if the lock is free. */
export function ownerOf(lock: string): Owner | undefined {
  const file = join(lock, OWNER_FILE)
  const record = parseJson(readText(file))
  const { pid, startedAt } = isRecord(record) ? record : {}
  const isNamed = typeof pid === "number" && Number.isInteger(pid) && pid > 0
  if (isNamed && typeof startedAt === "number") return { pid, startedAt }
  const stats = statSync(isNamed ? file : lock, { throwIfNoEntry: false })
  return stats && { pid: isNamed ? pid : undefined, startedAt: stats.mtimeMs }
}

export const isSameOwner = (one: Owner, other: Owner | undefined) =>
  one.pid === other?.pid && one.startedAt === other?.startedAt

export function isGone({ pid, startedAt }: Owner, unnamedLimitMs: number) {
  const bootedAt = Date.now() - uptime() * 1000
  if (startedAt < bootedAt - CLOCK_SLACK_MS) return true
  if (pid === undefined) return Date.now() - startedAt > unnamedLimitMs
  if (!isRunning(pid)) return true
  // Process ids are reused: if the process started after the lock was taken, it is another one.
  const bornAt = bootedAt + sinceBootMs(pid)
  // In a container, the uptime and the start times may count from different moments. A start time in the future shows
  // that, and is ignored.
  return bornAt <= Date.now() + CLOCK_SLACK_MS && startedAt < bornAt - CLOCK_SLACK_MS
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
