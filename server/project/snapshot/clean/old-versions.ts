// Deletes the versions that reverts have moved to the data folder, after the time for which the user can get them back.

import { lstat, readdir, readFile, rm, rmdir, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { decodeName, toPath } from "#server/runtime/file/name-bytes.ts"
import { Path } from "#server/runtime/global.ts"

const dayMs = 24 * 60 * 60 * 1000
/** As the user is told. */
const keptDays = 30

/** The app's earlier versions kept them in its own data. */
const roots = [...new Set([Path.undone, join(Path.data, "undone")])]

interface Checks {
  readonly lastMs: number
  /** On how many days the folder of each day was found. */
  readonly days: Readonly<Record<string, number>>
}

const checksFile = join(Path.data, "undone-checks.json")

/**
 * A clock may be wrong for an hour. So days are counted and not computed, and files are compared with the time of the last
 * day before this one.
 */
export const deleteOldVersions = Effect.tryPromise(async () => {
  const now = Date.now()
  const { lastMs, days } = await readChecks()
  if (now >= lastMs && now - lastMs < dayMs) return
  const newDays: Record<string, number> = {}
  for (const root of roots) {
    for (const day of await readdir(root).catch(() => [])) {
      const folder = join(root, day)
      const count = (days[folder] ?? 0) + 1
      if (count > keptDays) await deleteUntouched(folder, Math.min(lastMs, now) - keptDays * dayMs)
      newDays[folder] = count
    }
  }
  await writeFile(checksFile, JSON.stringify({ lastMs: now, days: newDays } satisfies Checks))
}).pipe(Effect.ignore({ log: "Warn", message: "old versions of reverts were not deleted" }))

const readChecks = (): Promise<Checks> =>
  readFile(checksFile, "utf8")
    .then((text) => JSON.parse(text))
    .catch(() => ({ lastMs: 0, days: {} }))

/** Deletes what nobody has changed since. The user may work with the files of the folder. */
async function deleteUntouched(folder: string, since: number): Promise<void> {
  const entries = await readdir(toPath(folder), { withFileTypes: true, encoding: "buffer" }).catch(() => [])
  for (const entry of entries) {
    const path = join(folder, decodeName(entry.name))
    if (entry.isDirectory()) {
      await deleteUntouched(path, since)
      continue
    }
    const found = await lstat(toPath(path)).catch(() => undefined)
    const isOld = found !== undefined && Math.max(found.mtimeMs, found.ctimeMs) < since
    // Another program may have opened it. The next day's attempt may succeed.
    if (isOld) await rm(toPath(path)).catch(() => {})
  }
  // Fails if something is left in it.
  await rmdir(toPath(folder)).catch(() => {})
}
