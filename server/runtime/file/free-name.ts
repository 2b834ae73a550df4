// Moves files to names that are still free, so that no file ever replaces another.

import { closeSync, linkSync, lstatSync, openSync, readlinkSync, renameSync, symlinkSync, unlinkSync } from "node:fs"
import { copyFile, mkdir, readFile, stat, utimes } from "node:fs/promises"
import { dirname, join, sep } from "node:path"
import { remove, removeSync, requireMovable, retryWhileInUse } from "#common/node/file-in-use.ts"
import { toPath } from "#server/runtime/file/name-bytes.ts"
import { temporaryName } from "#server/runtime/file/temporary-name.ts"

/**
 * Moves a file to the first name that is free or has the same content already, and returns it. `nameOf` numbers the names
 * from 1. Their folders are created.
 */
export const moveToFreeName = (file: string, nameOf: (number: number) => string) =>
  withNameLimit(async (maxBytes) => {
    for (let number = 1; ; number++) {
      const name = nameOf(number)
        .split(sep)
        .map((part) => shorten(part, maxBytes))
        .join(sep)
      try {
        await moveWithoutReplacing(file, name)
        return name
      } catch (error) {
        // A file may also have the name of the folder.
        if (!["EEXIST", "ENOTDIR"].includes(codeOf(error) ?? "")) throw error
      }
      if (!(await haveSameContent(file, name))) continue
      await remove(toPath(file))
      return name
    }
  })

/** Fails with EEXIST if something has the name. Creates the folder. */
export async function moveWithoutReplacing(from: string, to: string) {
  await mkdir(toPath(dirname(to)), { recursive: true })
  try {
    await retryWhileInUse(async () => renameWithoutReplacing(toPath(from), toPath(to)))
  } catch (error) {
    if (codeOf(error) !== "EXDEV") throw error
    // The copy gets its name when it is complete.
    const copy = join(dirname(to), temporaryName())
    try {
      await copyFile(toPath(from), toPath(copy))
      const { atime, mtime } = await stat(toPath(from))
      await utimes(toPath(copy), atime, mtime).catch(() => {})
      renameWithoutReplacing(toPath(copy), toPath(to))
    } finally {
      await remove(toPath(copy))
    }
    await remove(toPath(from))
  }
}

/** No system renames a file on the condition that it replaces none, but a second name is only given if it is free. */
function renameWithoutReplacing(from: string | Buffer, to: string | Buffer) {
  requireMovable(from)
  let finish = () => unlinkSync(from)
  try {
    addName(from, to)
  } catch (error) {
    if (["EEXIST", "ENOENT", "EXDEV"].includes(codeOf(error) ?? "")) throw error
    // USB sticks have no hard links. There, an empty file reserves the name.
    closeSync(openSync(to, "wx"))
    finish = () => renameSync(from, to)
  }
  try {
    finish()
  } catch (error) {
    removeSync(to)
    throw error
  }
}

/** Gives a file a second name if that is free. A symbolic link is copied, since macOS would give the name to its target. */
export function addName(file: string | Buffer, name: string | Buffer) {
  if (process.platform === "darwin" && lstatSync(file).isSymbolicLink()) symlinkSync(readlinkSync(file, "buffer"), name)
  else linkSync(file, name)
}

export async function haveSameContent(one: string, other: string) {
  const paths = [toPath(one), toPath(other)] as const
  const [found, otherFound] = await Promise.all(paths.map((path) => stat(path).catch(() => undefined)))
  if (!found?.isFile() || !otherFound?.isFile() || found.size !== otherFound.size) return false
  return (await readFile(paths[0])).equals(await readFile(paths[1]))
}

/** Passes on how many bytes a name may have: 255 on most disks, but 143 in encrypted home folders. */
async function withNameLimit<A>(work: (maxBytes: number) => Promise<A>) {
  try {
    return await work(255)
  } catch (error) {
    if (codeOf(error) !== "ENAMETOOLONG") throw error
    return work(143)
  }
}

/** The end of the name, with its extension, stays as it is. */
export function shorten(name: string, maxBytes: number) {
  const characters = [...name]
  while (Buffer.byteLength(characters.join("")) > maxBytes) characters.splice(-20, 1)
  return characters.join("")
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code
