// Finds files that git and ripgrep read by themselves, in every folder, and that have no end: pipes, links to devices
// such as "/dev/zero", and lists of patterns that fill the memory. Such files can come out of an archive.

import { readdir, realpath, stat } from "node:fs/promises"
import { devNull } from "node:os"
import { dirname, join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { type Duration, Effect } from "effect"

/** For all lists of a folder together. A home directory with thousands of repositories stays below it. */
const maxPatternBytes = 20 * 1024 * 1024
const patternFile = /[\\/](\.(gitignore|gitattributes|ignore|rgignore|mailmap)|\.git[\\/]info[\\/]\w+)$/i
const insideGit = /[\\/]\.git[\\/]/

/** Looks for such a file once the delay has passed. Succeeds with its path, or never ends if there is none. */
export const findEndlessFile = (folder: string, delay: Duration.Input) =>
  Effect.promise((signal) => search(folder, signal)).pipe(
    Effect.flatMap((path) => (path === undefined ? Effect.never : Effect.succeed(path))),
    Effect.delay(delay)
  )

async function search(folder: string, signal: AbortSignal) {
  let patternBytes = 0
  /** Returns whether git and ripgrep would never finish reading this file, or all that were added so far. */
  const addFile = async (path: string) => {
    const size = patternFile.test(path) ? await sizeOf(path) : 0
    // Waiting within this line would lose what the search of another folder adds meanwhile.
    patternBytes += size
    return patternBytes > maxPatternBytes || (await isDevice(path))
  }
  // These programs also read the lists of the folders above.
  for (let child = folder, parent = dirname(child); parent !== child; child = parent, parent = dirname(child))
    for (const name of [".gitignore", ".ignore", ".rgignore", ".gitattributes"])
      if (await addFile(join(parent, name))) return join(parent, name)

  const folders = [folder]
  const searchFolder = async (parent: string) => {
    for (const entry of await readdir(parent, { withFileTypes: true }).catch(() => [])) {
      const path = join(parent, entry.name)
      if (entry.isDirectory()) folders.push(path)
      else if ((patternFile.test(path) || (insideGit.test(path) && !entry.isFile())) && (await addFile(path)))
        return path
    }
    return undefined
  }
  for (let searched = 0; searched < folders.length && !signal.aborted;) {
    const batch = folders.slice(searched, searched + 64)
    searched += batch.length
    const start = performance.now()
    const found = (await Promise.all(batch.map(searchFolder))).find((path) => path !== undefined)
    if (found !== undefined) return found
    // The other program reads the same folders, and is seldom stuck. So this takes only a tenth of the time.
    await sleep((performance.now() - start) * 9, undefined, { ref: false })
  }
  return undefined
}

const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }) => size,
    () => 0
  )

/**
 * Whether a path leads to a pipe or a device. "/dev/null" counts as an empty file. Sockets, such as the one of git's file
 * system monitor, can't be opened, so nothing waits for them.
 */
export const isDevice = (path: string) =>
  stat(path).then(
    async (found) =>
      (found.isFIFO() || found.isCharacterDevice() || found.isBlockDevice()) && (await realpath(path)) !== devNull,
    () => false
  )
