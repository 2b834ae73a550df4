// Limits what undo takes of the disk with the program's data: the snapshots, and the versions that reverts have put aside.
// Whatever copies a file there asks first.

import { readdir, statfs } from "node:fs/promises"
import { join } from "node:path"
import { forEachLstat } from "#server/project/git/name.ts"
import { Path } from "#server/runtime/global.ts"

const folders = [join(Path.data, "snapshot"), Path.undone]
/** Undo may take this share of what would be free without it. */
const share = 1 / 4
/**
 * A folder has few files above this size (scans, data, Word files with pictures), but they take most of the time and
 * space.
 */
export const largeFileBytes = 2 * 1024 ** 2
/** With more free space than this, texts are stored even if large files have used up the share. */
const neededForTexts = 100 * 1024 ** 2
/** Counting thousands of files takes a quarter of a second. */
const countPauseMs = 5000
const maxCountAgeMs = 60 * 60 * 1000

/** What undo had stored when the disk had so much free space. */
let lastCount = { stored: 0, free: 0, time: -Infinity }

/**
 * Whether undo may store so many bytes more. Ask once for all files that are copied together. Those that are only renamed
 * need no room.
 */
export const hasRoom = async (bytes: number) => bytes <= (await roomLeft(bytes))

/** Returns how many bytes more undo may store, or, without counting them, any number that is enough for `wanted`. */
export async function roomLeft(wanted = Infinity) {
  const free = await freeBytes()
  const forTexts = free > neededForTexts ? largeFileBytes : 0
  if (free === Infinity || wanted <= forTexts) return free
  const leftBeside = (stored: number) => Math.max(share * (free + stored) - stored, forTexts)
  // What the disk has lost since the last count may all be undo's.
  const left = leftBeside(lastCount.stored + Math.max(lastCount.free - free, 0))
  const age = performance.now() - lastCount.time
  if (age < countPauseMs || (wanted <= left && age < maxCountAgeMs)) return left
  lastCount = { stored: await countStored(), free, time: performance.now() }
  return leftBeside(lastCount.stored)
}

/** Returns how much undo should delete, because the disk has become fuller since. */
export async function excessBytes() {
  const [free, stored] = await Promise.all([freeBytes(), countStored()])
  return Math.max(stored - share * (free + stored), 0)
}

/** Whether the disk has room for so many bytes that will soon replace others. */
export const hasTemporaryRoom = async (bytes: number) => bytes < (await freeBytes()) / 2

export async function freeBytes(folder: string = Path.data) {
  const { blocks, bavail, bsize } = await statfs(folder)
  // Some network drives report a size of 0.
  return blocks === 0 ? Infinity : bavail * bsize
}

/** Files that are linked from a repository's own objects take no space. */
async function countStored() {
  let bytes = 0
  const queue = [...folders]
  for (const folder of queue) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    const names = entries.filter((entry) => !entry.isDirectory()).map(({ name }) => name)
    for (const entry of entries) if (entry.isDirectory()) queue.push(join(folder, entry.name))
    await forEachLstat(folder, names, (_, found) => void (found?.nlink === 1 && (bytes += found.size)))
  }
  return bytes
}
