// Puts files aside, or others in their place, so that nothing is lost that a program saves there at that moment, even if it
// had opened a file long before.
//
// `put` gives the old file another path, and `settle` waits for programs that are still writing to it. Then the caller
// decides what becomes of it.

import {
  chownSync,
  closeSync,
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  truncateSync,
  writeFileSync
} from "node:fs"
import { dirname, join, relative } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { toPath } from "#server/runtime/file/name-bytes.ts"
import { temporaryName } from "#server/runtime/file/temporary-name.ts"

const ending = "-moved"
/** Programs need less than this from opening a file to writing to it, also on a busy computer. */
const settleMs = 50

/** The files keep their paths, in a hidden folder in `root`. */
export function makeAside(root: string) {
  const folders = new Set<string>()
  /** The old files whose copies may lack what a program is still writing. */
  const openedFiles = new Map<string, number>()
  let name = temporaryName() + ending
  let isUsed = false

  const putBelow = (base: string, file: string, next: string | undefined): string => {
    const place = join(base, name, relative(base, file))
    if (existsSync(toPath(place))) {
      name = temporaryName() + ending
      return putBelow(base, file, next)
    }
    for (let folder = dirname(place); folder !== base; folder = dirname(folder)) folders.add(folder)
    mkdirSync(toPath(dirname(place)), { recursive: true })
    if (next === undefined) renameSync(toPath(file), toPath(place))
    else {
      const opened = replaceKeeping(toPath(file), toPath(place), toPath(next))
      if (opened !== undefined) openedFiles.set(place, opened)
    }
    isUsed = true
    return place
  }

  return {
    /**
     * Returns where the file lies now. `next` is a temporary file in the same folder that takes its place. Nothing here
     * waits, so the caller can look at the file right before.
     */
    put: (file: string, next?: string) => {
      try {
        return putBelow(root, file, next)
      } catch (error) {
        // The root may be read-only, and another disk may be mounted below it.
        if (!["EACCES", "EPERM", "EROFS", "EXDEV"].includes(codeOf(error) ?? "") || dirname(file) === root) throw error
        return putBelow(dirname(file), file, next)
      }
    },
    settle: async () => {
      if (isUsed) await sleep(settleMs)
      isUsed = false
      for (const [place, opened] of openedFiles) takeLateWrites(opened, place)
      openedFiles.clear()
    },
    /** Removes the hidden folder, unless a file is left in it. */
    close: () => removeEmpty(folders)
  }
}

/** Returns the old file as an open one if its copy in `place` may lack what a program is still writing. */
function replaceKeeping(file: string | Buffer, place: string | Buffer, next: string | Buffer) {
  if (!takeOwner(next, file)) return overwriteKeeping(file, place, next)
  let opened: number | undefined
  try {
    // Unlike a copy, a hard link also receives what a program writes that has opened the file before.
    linkSync(file, place)
  } catch {
    // USB sticks have no hard links.
    copyFileSync(file, place)
    // Windows can't replace an open file, so no other program has opened it either.
    if (process.platform !== "win32") opened = openSync(file, "r")
  }
  try {
    renameSync(next, file)
    return opened
  } catch (error) {
    if (opened !== undefined) closeSync(opened)
    rmSync(place)
    throw error
  }
}

/** Returns false if the system doesn't allow that: only root may give a file to another user. */
function takeOwner(next: string | Buffer, file: string | Buffer) {
  const old = lstatSync(file)
  const found = lstatSync(next)
  if (!found.isFile() || (old.uid === found.uid && old.gid === found.gid)) return true
  try {
    chownSync(next, old.uid, old.gid)
    return true
  } catch {
    return false
  }
}

/** A colleague's file must stay theirs: a new one would belong to the user, and be closed to everybody else. */
function overwriteKeeping(file: string | Buffer, place: string | Buffer, next: string | Buffer) {
  const write = (from: string | Buffer) => {
    const content = readFileSync(from)
    writeFileSync(file, content, { flag: "r+" })
    truncateSync(file, content.length)
  }
  copyFileSync(file, place)
  try {
    write(next)
    rmSync(next)
    return undefined
  } catch (error) {
    // The disk may be full.
    write(place)
    rmSync(place)
    throw error
  }
}

function takeLateWrites(opened: number, place: string) {
  try {
    const content = readFileSync(opened)
    if (content.equals(readFileSync(toPath(place)))) return
    const copy = join(dirname(place), temporaryName())
    writeFileSync(toPath(copy), content)
    renameSync(toPath(copy), toPath(place))
  } finally {
    closeSync(opened)
  }
}

function removeEmpty(folders: ReadonlySet<string>) {
  for (const folder of [...folders].toSorted((one, other) => other.length - one.length)) {
    try {
      rmdirSync(toPath(folder))
    } catch {}
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code
