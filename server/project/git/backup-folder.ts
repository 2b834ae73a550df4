// Moves files aside before they are replaced or deleted, and deletes them only if nobody has changed them since.

import { lstatSync, readFileSync, readlinkSync, rmdirSync } from "node:fs"
import { join, parse, relative } from "node:path"
import { Effect } from "effect"
import { removeSync, retryWhileInUseSync } from "#common/node/file-in-use.ts"
import { parentFoldersOf, pathOf } from "#server/project/git/name.ts"
import { blobID } from "#server/project/git/objects.ts"
import { makeAside } from "#server/runtime/file/aside.ts"
import { moveToFreeName } from "#server/runtime/file/free-name.ts"
import { toPath } from "#server/runtime/file/name-bytes.ts"

export function makeBackup(worktree: string) {
  const aside = makeAside(worktree)
  const movedFiles = new Map<string, { readonly content: string; readonly place: string }>()

  /**
   * Moves a file aside if it still has the expected content, and returns whether it did. A program that later opens the
   * file by its name creates a new one.
   */
  const moveAside = (name: string, content: string | undefined) => {
    if (!content) return content === "" && contentOf(worktree, name) === ""
    try {
      if (contentOf(worktree, name) !== content) return false
      const place = retryWhileInUseSync(() => aside.put(join(worktree, name)))
      movedFiles.set(name, { content, place })
      return true
    } catch {
      return false
    }
  }

  /** Moves a file back, or to a free name beside its old one if that is taken. Returns where it is now. */
  const putBack = async (name: string) => {
    const { place } = movedFiles.get(name)!
    const { dir, name: stem, ext } = parse(name)
    movedFiles.delete(name)
    const nameOf = (number: number) => (number === 1 ? name : join(dir, `${stem}.edited-${number - 1}${ext}`))
    return moveToFreeName(place, (number) => join(worktree, nameOf(number))).catch(() => place)
  }

  /**
   * Deletes the files that were moved aside. Those that were changed since are moved back, and their names returned.
   */
  const deleteMoved = Effect.promise(async () => {
    await aside.settle()
    const putBackNames: string[] = []
    for (const [name, { content, place }] of movedFiles) {
      if (contentOf(place) === content) removeSync(toPath(place))
      else putBackNames.push(relative(worktree, await putBack(name)))
    }
    aside.close()
    return putBackNames
  })

  return { movedFiles, moveAside, putBack, deleteMoved }
}

/** Identifies the content of a file: git's id of its bytes, the target of a link, or "" if there is no file. */
export function contentOf(worktree: string, name = "") {
  const path = pathOf(worktree, name)
  const found = lstatSync(path, { throwIfNoEntry: false })
  try {
    if (found?.isSymbolicLink()) return `link to ${readlinkSync(path, "latin1")}`
    return found?.isFile() ? blobID(readFileSync(path)) : ""
  } catch {
    // An unreadable file equals no other.
    return undefined
  }
}

/** Whether a result of `contentOf` is that of a file that can be read. */
export const isFile = (content: string | undefined): content is string => /^\w+$/.test(content ?? "")

export const isNameTaken = (worktree: string, name: string) =>
  lstatSync(pathOf(worktree, name), { throwIfNoEntry: false }) !== undefined

/** Removes the folders above the given names if they are empty. Git doesn't track empty folders. */
export function removeEmptyFolders(worktree: string, names: Iterable<string>) {
  const folders = [...new Set(Array.from(names, parentFoldersOf).flat())]
  for (const folder of folders.toSorted((one, other) => other.length - one.length)) {
    try {
      rmdirSync(pathOf(worktree, folder))
    } catch {}
  }
}
