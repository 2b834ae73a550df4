// Files that are to be replaced or deleted are moved aside first, and deleted there only while they are what they were.

import { randomUUID } from "node:crypto"
import { lstatSync, mkdirSync, readFileSync, readlinkSync, rmdirSync, rmSync } from "node:fs"
import { dirname, join, parse } from "node:path"
import { Effect } from "effect"
import { moveSync } from "#common/held.ts"
import { foldersOf, pathOf } from "#server/project/git/name.ts"
import { blobID } from "#server/project/git/portable-patch.ts"

/** In a folder of the working tree, which `drop` deletes. */
export function makeAside(worktree: string) {
  const folder = `.kestrune-moved-${randomUUID()}`
  const taken = new Map<string, string>()
  const folders = new Set<string>()

  /** Tells whether there still was this content. Who writes to the file by its name from now on makes a new one. */
  const take = (name: string, content: string | undefined) => {
    if (!content) return content === "" && contentOf(worktree, name) === ""
    folders.add(`${folder}/${name}`)
    try {
      mkdirSync(pathOf(worktree, `${folder}/${dirname(name)}`), { recursive: true })
      if (contentOf(worktree, name) !== content) return false
      moveSync(pathOf(worktree, name), pathOf(worktree, `${folder}/${name}`))
    } catch {
      return false
    }
    taken.set(name, content)
    return true
  }

  /** To its old place, or beside what stands there by now. */
  const putBack = (name: string) => {
    const { dir, name: stem, ext } = parse(name)
    let place = name
    for (let number = 1; isTaken(worktree, place); number++) place = join(dir, `${stem}.edited-${number}${ext}`)
    taken.delete(name)
    try {
      mkdirSync(pathOf(worktree, dir), { recursive: true })
      moveSync(pathOf(worktree, `${folder}/${name}`), pathOf(worktree, place))
      return place
    } catch {
      return `${folder}/${name}`
    }
  }

  /** Deletes what is still there, and puts back what was written to. Gives the names of these files. */
  const drop = Effect.gen(function* () {
    // A program that had opened a file before it was moved may still be writing.
    if (taken.size > 0) yield* Effect.sleep("20 millis")
    const kept = [...taken].flatMap(([name, content]) => {
      if (contentOf(worktree, `${folder}/${name}`) !== content) return putBack(name)
      rmSync(pathOf(worktree, `${folder}/${name}`), { force: true })
      return []
    })
    removeEmptyFolders(worktree, folders)
    return kept
  })

  return { taken, take, putBack, drop }
}

/** Tells contents apart: git's id of the bytes as they are, the target of a link, or nothing where there is no file. */
export function contentOf(worktree: string, name: string) {
  const path = pathOf(worktree, name)
  const found = lstatSync(path, { throwIfNoEntry: false })
  try {
    if (found?.isSymbolicLink()) return `link to ${readlinkSync(path, "latin1")}`
    return found?.isFile() ? blobID(readFileSync(path)) : ""
  } catch {
    // It can't be read, and equals no other.
    return undefined
  }
}

export const isTaken = (worktree: string, name: string) =>
  lstatSync(pathOf(worktree, name), { throwIfNoEntry: false }) !== undefined

/** The folders above some names, as git knows no empty ones. */
export function removeEmptyFolders(worktree: string, names: Iterable<string>) {
  const folders = [...new Set(Array.from(names, foldersOf).flat())]
  for (const folder of folders.toSorted((one, other) => other.length - one.length)) {
    try {
      rmdirSync(pathOf(worktree, folder))
    } catch {}
  }
}
