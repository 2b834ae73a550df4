// Replaces and deletes files so that nothing is lost that another program saves at the same moment: the old file is kept
// under a temporary name until its content is known. If the server dies before that, the next one finds it there.

import { linkSync, renameSync } from "node:fs"
import { copyFile, mkdir, open, readFile, rm, stat } from "node:fs/promises"
import { basename, dirname, join, parse, relative } from "node:path"
import { move, retryWhileInUse } from "#common/file-in-use.ts"
import { pathOf, tryLstat } from "#server/project/git/name.ts"
import { blobIDOfChunks } from "#server/project/git/objects.ts"
import { temporaryName } from "#server/runtime/file/replace.ts"

/**
 * Returns the temporary name of the old file. `knownID` is git's id of the content that may be deleted, if there is one.
 */
export async function deleteKeepingSpare(worktree: string, name: string, knownID: string | undefined) {
  const spare = spareOf(name, knownID)
  await move(pathOf(worktree, name), pathOf(worktree, spare))
  return spare
}

/** Moves a new file into the place of an old one, of which it returns the temporary name. */
export async function replaceKeepingSpare(
  worktree: string,
  name: string,
  knownID: string | undefined,
  replacement: string | Buffer
) {
  const spare = spareOf(name, knownID)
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
}

/**
 * The name tells what to do with the file after a crash. The file's own name isn't at its end, because the project may
 * ignore files with this extension.
 */
const spareOf = (name: string, knownID = "") =>
  join(dirname(name), `${temporaryName()}-${shorten(basename(name), 140)}-${knownID}`)

/** File systems allow 255 bytes. The end of the name, with its extension, stays as it is. */
function shorten(name: string, maxBytes: number) {
  const characters = [...name]
  while (Buffer.byteLength(characters.join("")) > maxBytes) characters.splice(-20, 1)
  return characters.join("")
}

/** Deletes a spare that a killed server has left if its content is known, and renames it to a copy otherwise. */
export async function recoverSpare(worktree: string, spare: string) {
  const [, name = "", knownID = ""] = /^\.kestrune-.{36}-(.+)-([\da-f]*)$/s.exec(basename(spare)) ?? []
  const file = join(dirname(spare), name)
  const isKnown = knownID !== "" && (await hasContent(worktree, spare, knownID))
  // The server may have died before it replaced the file.
  const isStillThere = await haveSameContent(pathOf(worktree, spare), pathOf(worktree, file)).catch(() => false)
  if (isKnown || isStillThere) await rm(pathOf(worktree, spare))
  else await keepSpare(worktree, spare, file)
}

/** Whether a file has the content that git knows by this id. An unreadable file may have any. */
export async function hasContent(worktree: string, name: string, id: string) {
  try {
    await using file = await open(pathOf(worktree, name))
    const { size } = await file.stat()
    return (await blobIDOfChunks(size, file.createReadStream({ autoClose: false }), id.length)) === id
  } catch {
    return false
  }
}

/**
 * Renames the spare of "论文.tex" to "论文.edited-1.tex", or to the next free number. Given a folder, moves it to
 * "edited-1/论文.tex" in that folder, and returns the name of the new folder. An existing copy with the same content is
 * reused.
 */
export async function keepSpare(worktree: string, spare: string, file: string, folder?: string) {
  const { dir, name, ext } = parse(file)
  const sparePath = pathOf(worktree, spare)
  for (let number = 1; ; number++) {
    const copyName = shorten(`${name}.edited-${number}${ext}`, 255)
    const place = join(folder ?? dir, folder === undefined ? copyName : `edited-${number}`)
    const copy = folder === undefined ? place : join(place, relative(folder, file))
    const copyPath = pathOf(worktree, copy)
    const found = await tryLstat(worktree, copy)
    if (found === undefined) {
      await mkdir(pathOf(worktree, dirname(copy)), { recursive: true })
      await move(sparePath, copyPath)
    } else if (found.isFile() && (await haveSameContent(sparePath, copyPath))) await rm(sparePath)
    else continue
    return join(worktree, place)
  }
}

async function haveSameContent(one: string | Buffer, other: string | Buffer) {
  const [size, otherSize] = await Promise.all([one, other].map(async (path) => (await stat(path)).size))
  return size === otherSize && (await readFile(one)).equals(await readFile(other))
}
