// Moves files aside before they are replaced or deleted, and deletes them only if nobody has changed them since.

import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmdirSync } from "node:fs"
import { dirname, join, parse } from "node:path"
import { Effect } from "effect"
import { moveSync, removeSync } from "#common/file-in-use.ts"
import { parentFoldersOf, pathOf } from "#server/project/git/name.ts"
import { blobID } from "#server/project/git/portable-patch.ts"
import { decodeName } from "#server/runtime/file/name-bytes.ts"
import { isAbandoned, isTemporary, temporaryName } from "#server/runtime/file/temporary-name.ts"

const backupEnding = "-moved"

/** The files are moved to a folder inside the working tree, which `deleteMoved` deletes. */
export function makeBackupFolder(worktree: string, folder = temporaryName() + backupEnding) {
  const movedFiles = new Map<string, string>()
  const folders = new Set<string>()

  /**
   * Moves a file aside if it still has the expected content, and returns whether it did. A program that later opens the
   * file by its name creates a new one.
   */
  const moveAside = (name: string, content: string | undefined) => {
    if (!content) return content === "" && contentOf(worktree, name) === ""
    folders.add(`${folder}/${name}`)
    try {
      mkdirSync(pathOf(worktree, `${folder}/${dirname(name)}`), { recursive: true })
      if (contentOf(worktree, name) !== content) return false
      moveSync(pathOf(worktree, name), pathOf(worktree, `${folder}/${name}`))
    } catch {
      return false
    }
    movedFiles.set(name, content)
    return true
  }

  /** Moves a file back, or to a free name beside its old one if that is taken. Returns where it is now. */
  const putBack = (name: string) => {
    const { dir, name: stem, ext } = parse(name)
    let path = name
    for (let number = 1; isNameTaken(worktree, path); number++) path = join(dir, `${stem}.edited-${number}${ext}`)
    movedFiles.delete(name)
    try {
      mkdirSync(pathOf(worktree, dir), { recursive: true })
      moveSync(pathOf(worktree, `${folder}/${name}`), pathOf(worktree, path))
      return path
    } catch {
      return `${folder}/${name}`
    }
  }

  /**
   * Deletes the files that were moved aside. Those that were changed since are moved back, and their names returned.
   */
  const deleteMoved = Effect.gen(function* () {
    // A program that had opened a file before it was moved may still be writing.
    if (movedFiles.size > 0) yield* Effect.sleep("20 millis")
    const putBackNames = [...movedFiles].flatMap(([name, content]) => {
      if (contentOf(worktree, `${folder}/${name}`) !== content) return putBack(name)
      removeSync(pathOf(worktree, `${folder}/${name}`))
      return []
    })
    removeEmptyFolders(worktree, folders)
    return putBackNames
  })

  return { movedFiles, moveAside, putBack, deleteMoved }
}

/**
 * Deletes the folders that a killed server has left in a working tree. Files that were moved aside are put back, unless
 * they had been replaced.
 */
export function removeAbandonedFolders(worktree: string) {
  for (const folder of readdirSync(worktree).filter(isTemporary)) {
    const found = lstatSync(join(worktree, folder))
    if (!found.isDirectory() || !isAbandoned(folder, found.ctimeMs)) continue
    const { putBack } = makeBackupFolder(worktree, folder)
    const stuckNames = (folder.endsWith(backupEnding) ? filesIn(worktree, folder) : []).filter((name) => {
      const { mtimeMs, ctimeMs } = lstatSync(pathOf(worktree, `${folder}/${name}`))
      // A program that had opened the file before may have written to it since.
      const isNeeded = !isNameTaken(worktree, name) || mtimeMs >= ctimeMs
      return isNeeded && putBack(name) === `${folder}/${name}`
    })
    if (stuckNames.length === 0) removeSync(join(worktree, folder), { recursive: true })
  }
}

function filesIn(worktree: string, folder: string, parent = ""): readonly string[] {
  const entries = readdirSync(pathOf(worktree, `${folder}/${parent}`), { withFileTypes: true, encoding: "buffer" })
  return entries.flatMap((entry) => {
    const name = parent + decodeName(entry.name)
    return entry.isDirectory() ? filesIn(worktree, folder, `${name}/`) : name
  })
}

/** Identifies the content of a file: git's id of its bytes, the target of a link, or "" if there is no file. */
export function contentOf(worktree: string, name: string) {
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
