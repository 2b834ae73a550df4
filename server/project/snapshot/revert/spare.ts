// Replaces and deletes files so that nothing is lost that another program saves at the same moment: the old file is kept
// under a temporary name until its content is known. If the server dies before that, the next one finds it there.

import { createReadStream, linkSync, lstatSync, readFileSync, renameSync } from "node:fs"
import { copyFile, rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { move, retryWhileInUse } from "#common/file-in-use.ts"
import { pathOf } from "#server/project/git/name.ts"
import { blobIDOfChunks } from "#server/project/git/objects.ts"
import { makeVersionKeeper } from "#server/project/snapshot/revert/keep-version.ts"
import { haveSameContent, shorten, withNameLimit } from "#server/runtime/file/free-name.ts"
import { temporaryName } from "#server/runtime/file/temporary-name.ts"

/**
 * Returns the temporary name of the old file. `knownID` is git's id of its content, unless that is surely the user's.
 */
export const deleteKeepingSpare = (worktree: string, name: string, knownID: string | undefined) =>
  withNameLimit(async (maxBytes) => {
    const spare = spareOf(name, maxBytes, knownID)
    await move(pathOf(worktree, name), pathOf(worktree, spare))
    return spare
  })

/** Moves a new file into the place of an old one, of which it returns the temporary name. */
export const replaceKeepingSpare = (
  worktree: string,
  name: string,
  knownID: string | undefined,
  replacement: string | Buffer
) =>
  withNameLimit(async (maxBytes) => {
    const spare = spareOf(name, maxBytes, knownID)
    const path = pathOf(worktree, name)
    const sparePath = pathOf(worktree, spare)
    try {
      await retryWhileInUse(async () => {
        await rm(sparePath, { force: true })
        try {
          // Unlike a copy, a hard link also receives what a program writes that has opened the file before.
          linkSync(path, sparePath)
        } catch {
          // USB sticks have no hard links.
          await copyFile(path, sparePath)
        }
        renameSync(replacement, path)
      })
    } catch (error) {
      await rm(sparePath, { force: true })
      throw error
    }
    return spare
  })

/**
 * The name tells what to do with the file after a crash. The file's own name isn't at its end, because the project may
 * ignore files with this extension.
 */
function spareOf(name: string, maxBytes: number, knownID = "") {
  const start = `${temporaryName()}-`
  const end = `-${knownID}`
  return join(dirname(name), start + shorten(basename(name), maxBytes - start.length - end.length) + end)
}

/** Keeps what a killed server has left, as its revert would have done. */
export async function recoverSpare(directory: string, spare: string) {
  const [, name = "", knownID = ""] = /^\.kestrune-.{36}-(.+)-([\da-f]*)$/s.exec(basename(spare)) ?? []
  const file = join(directory, dirname(spare), name)
  const sparePath = join(directory, spare)
  const isKnown = knownID !== "" && (await hasContent(directory, spare, knownID))
  // The server may have died before it replaced the file.
  if (await haveSameContent(sparePath, file)) await rm(pathOf(sparePath))
  else await makeVersionKeeper(directory).keep(sparePath, file, isKnown ? "anybody" : "others")
}

/** Other work would wait too long for a larger file. Below that, asynchronous calls take several times longer. */
const maxBytesAtOnce = 1024 ** 2

/** Whether a file has the content that git knows by this id. An unreadable file may have any. */
export async function hasContent(worktree: string, name: string, id: string) {
  try {
    const path = pathOf(worktree, name)
    const found = lstatSync(path)
    if (!found.isFile()) return false
    const chunks = found.size < maxBytesAtOnce ? [readFileSync(path)] : createReadStream(path)
    return (await blobIDOfChunks(found.size, chunks, id.length)) === id
  } catch {
    return false
  }
}
