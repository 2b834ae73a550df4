// A snapshot takes up to half a second, and the user may save her text meanwhile. So the files that changed last are read
// just before a tool starts and as soon as it has ended.

import { readdirSync, readFileSync, type Stats } from "node:fs"
import { dirname, join } from "node:path"
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises"
import { pathOf, tryLstatSync } from "#server/project/git/name.ts"
import { largeFileBytes } from "#server/project/git/storage/budget.ts"
import { isOnlyInCloud } from "#server/project/snapshot/capture/cloud-only.ts"
import { timestampStepMs } from "#server/project/snapshot/capture/fingerprint.ts"
import { decodeName } from "#server/runtime/file/name-bytes.ts"

export interface ReadFile {
  readonly changedMs: number
  readonly content: Buffer
  /** As git stores it. */
  readonly mode: string
  /** Whether a later change of the file would also have changed its time. */
  readonly isTimeExact?: boolean
}

/** By name relative to the working tree. */
export type RecentFiles = ReadonlyMap<string, ReadFile>

interface Folder {
  readonly worktree: string
  readonly directory: string
  /** Whether snapshots don't contain a file, or anything in a folder. */
  readonly isLeftOut: (name: string) => boolean
}

interface Latest {
  readonly files: RecentFiles
  /** When one of those that are too large to be read has changed. */
  readonly largeChangedMs: number
}

/** A text that somebody is writing is among the last files that have changed. */
const maxFiles = 30
/** To watch a folder takes up to half a millisecond. */
const maxFolders = 200
/** Synchronous calls are several times faster here, but the server does nothing else meanwhile. */
const sliceMs = 10
/** Two changes in this time belong to one save, and only the second one has completed the file. */
export const savingMs = 20

export function makeRecentFilesReader({ worktree, directory, isLeftOut }: Folder) {
  /** Those that were found last, and the folders that were looked through for them. */
  let names: readonly string[] = []
  let folders: readonly string[] = []

  const tryLstat = (name: string) => tryLstatSync(pathOf(worktree, name))

  const entriesOf = (folder: string) => {
    try {
      return readdirSync(pathOf(worktree, folder), { encoding: "buffer" }).map((entry) => composed(decodeName(entry)))
    } catch {
      return []
    }
  }

  /** Finds the files that changed last. If the folder is too large for that, looks for them among the known ones too. */
  async function findLatest(deadline: number) {
    const times = new Map<string, number>()
    const queue = [directory.slice(worktree.length + 1)]
    let sliceEnd = performance.now() + sliceMs
    for (const folder of queue) {
      for (const entry of entriesOf(folder)) {
        const name = folder === "" ? entry : `${folder}/${entry}`
        const found = entry === ".git" || isLeftOut(name) ? undefined : tryLstat(name)
        if (found?.isDirectory()) queue.push(name)
        else if (found?.isFile()) times.set(name, found.ctimeMs)
      }
      if (performance.now() < sliceEnd) continue
      if (performance.now() > deadline) {
        for (const name of names) times.set(name, tryLstat(name)?.ctimeMs ?? 0)
        break
      }
      await nextTurn()
      sliceEnd = performance.now() + sliceMs
    }
    folders = queue
    return [...times.keys()].sort((one, other) => times.get(other)! - times.get(one)!).slice(0, maxFiles)
  }

  /** Returns how long to wait before the files have to be looked at again, or undefined if all of them are known. */
  function readChanged(files: Map<string, ReadFile>, awaited: Set<string>) {
    const sliceEnd = performance.now() + sliceMs
    let waitMs: number | undefined
    for (const name of names) {
      const found = tryLstat(name)
      const known = files.get(name)
      const isRecent = found !== undefined && Math.abs(Date.now() - found.ctimeMs) < savingMs
      // Some programs never stop writing.
      if (isRecent && !awaited.has(name)) waitMs = savingMs
      if (isRecent) awaited.add(name)
      if (known?.isTimeExact && known.changedMs === found?.ctimeMs && known.content.length === found.size) continue
      const isOutOfTime = performance.now() > sliceEnd
      if (isOutOfTime) waitMs ??= 0
      const file = isOutOfTime || found === undefined ? undefined : readFile(name, found)
      // An outdated version would look as if somebody had saved it again.
      if (file === undefined) files.delete(name)
      else files.set(name, file)
      // Another file may have changed while this one was read.
      if (file !== undefined && !(known !== undefined && known.content.equals(file.content))) waitMs ??= 0
    }
    return waitMs
  }

  function readFile(name: string, found: Stats): ReadFile | undefined {
    if (!found.isFile() || found.size > largeFileBytes || isOnlyInCloud(found)) return undefined
    const isTimeExact = Date.now() - found.ctimeMs > timestampStepMs(found.ctimeMs)
    const mode = (found.mode & 0o100) === 0 ? "100644" : "100755"
    try {
      return { changedMs: found.ctimeMs, content: readFileSync(pathOf(worktree, name)), mode, isTimeExact }
    } catch {
      // The file is gone, or can't be read.
      return undefined
    }
  }

  /**
   * Returns what the files contain at this moment. Waits for the end of a save, but not longer than this. Those that are
   * `known` are only read if they have changed.
   */
  const readRecentFiles = async (known: RecentFiles, maxWaitMs: number): Promise<Latest> => {
    const deadline = performance.now() + maxWaitMs
    names = await findLatest(deadline)
    const files = new Map([...known].filter(([name]) => names.includes(name)))
    const awaited = new Set<string>()
    while (true) {
      const waitMs = readChanged(files, awaited)
      if (waitMs === undefined || performance.now() + waitMs > deadline) break
      await (waitMs === 0 ? nextTurn() : sleep(waitMs))
    }
    const largeTimes = names.map(tryLstat).map((found) => (found && found.size > largeFileBytes ? found.ctimeMs : 0))
    return { files, largeChangedMs: Math.max(0, ...largeTimes) }
  }

  /** Returns the folders in which somebody is most likely writing, by absolute path. */
  const likelyFolders = () => {
    const all = new Set([...names.map((name) => dirname(`/${name}`).slice(1)), ...folders])
    return [...all].slice(0, maxFolders).map((folder) => join(worktree, folder))
  }

  return { readRecentFiles, likelyFolders }
}

/** Git names files so on macOS, whose disks may store an accent as a character of its own. */
const composed = (name: string) => (process.platform === "darwin" ? name.normalize() : name)
