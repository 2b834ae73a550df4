// Who holds a lock directory, and whether that process can still release it.

import { readFileSync, statSync } from "node:fs"
import { uptime } from "node:os"
import { join } from "node:path"
import { isRecord, parseJson } from "#common/json.ts"

export interface Owner {
  /** Missing while the holder has not written its record yet. */
  pid: number | undefined
  startedAt: number
}

export const OWNER_FILE = "owner.json"

/** Start times are computed from uptimes, which are coarse. */
const CLOCK_SLACK_MS = 2_000
const MS_PER_TICK = 10

/** Nothing when the lock is free. */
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
  // Process ids are reused: a process that is younger than the lock did not take it.
  const bornAt = bootedAt + sinceBootMs(pid)
  // A container may count its uptime from another moment than its processes' starts, which puts these in the future.
  return bornAt <= Date.now() + CLOCK_SLACK_MS && startedAt < bornAt - CLOCK_SLACK_MS
}

export function isRunning(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** How long after the boot the process started; 0 where there is no /proc to tell. */
function sinceBootMs(pid: number) {
  const stat = readText(`/proc/${pid}/stat`)
  // The program's name stands in brackets and may hold blanks; `starttime` is the twentieth field after it.
  return Number(stat.slice(stat.lastIndexOf(")") + 2).split(" ")[19] ?? 0) * MS_PER_TICK
}

function readText(file: string) {
  try {
    return readFileSync(file, "utf8")
  } catch {
    return ""
  }
}
