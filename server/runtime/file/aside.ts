// Puts files aside, or others in their place, so that nothing is lost that a program saves there at that moment, even if it
// had opened a file long before.
//
// There are three steps: `put` gives the old file another path, `settle` waits for programs that are still writing to it,
// and then the caller decides what becomes of it. `recoverAside` finds what a killed process has left.

import {
  chownSync,
  closeSync,
  copyFileSync,
  existsSync,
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
import { lstat, readdir } from "node:fs/promises"
import { dirname, join, relative } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { remove, removeSync, requireMovable } from "#common/node/file-in-use.ts"
import { addName, haveSameContent, moveWithoutReplacing } from "#server/runtime/file/free-name.ts"
import { decodeName, toPath } from "#server/runtime/file/name-bytes.ts"
import { isTemporary, temporaryName } from "#server/runtime/file/temporary-name.ts"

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
    for (let folder = dirname(place); folder.length > base.length; folder = dirname(folder)) folders.add(folder)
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
        // Windows refuses to replace a file that is open, and the caller may give up.
        removeEmpty(folders)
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
  for (const path of [next, file]) requireMovable(path)
  let opened: number | undefined
  try {
    // Unlike a copy, a hard link also receives what a program writes that has opened the file before.
    addName(file, place)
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
    removeSync(place)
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
  } catch {
    // Some network drives can't read a file that was replaced. The copy has what was saved before that.
  } finally {
    closeSync(opened)
  }
}

type KeepVersion = (version: string, file: string, isEdited: boolean) => Promise<unknown>

/** Whether this is a folder of files that were put aside. */
export const isAside = (folder: string) => isTemporary(folder) && folder.endsWith(ending)

/** Recovers the files in such a folder after a crash. */
export async function recoverAside(folder: string, keep: KeepVersion) {
  const folders = new Set([folder])
  for (const parent of folders) {
    for (const entry of await readdir(toPath(parent), { withFileTypes: true, encoding: "buffer" })) {
      const version = join(parent, decodeName(entry.name))
      if (entry.isDirectory()) folders.add(version)
      else await recoverFile(version, join(dirname(folder), relative(folder, version)), keep)
    }
  }
  removeEmpty(folders)
}

/**
 * Gives a file its old path back. If that is taken by now, `keep` receives the file, and whether a program has written to
 * it since.
 */
export async function recoverFile(version: string, file: string, keep: KeepVersion) {
  if (await haveSameContent(version, file)) return remove(toPath(version))
  const { mtimeMs, ctimeMs } = await lstat(toPath(version))
  await moveWithoutReplacing(version, file).catch(() => keep(version, file, mtimeMs >= ctimeMs))
}

function removeEmpty(folders: ReadonlySet<string>) {
  for (const folder of [...folders].toSorted((one, other) => other.length - one.length)) {
    try {
      rmdirSync(toPath(folder))
    } catch {}
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code
