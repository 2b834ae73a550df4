// Finds the one canonical path of a folder, which identifies conversations, locks and open folders.

import { realpath as followLinks, realpathSync } from "node:fs"
import { realpath as askSystem, readlink } from "node:fs/promises"
import { basename, dirname, join, posix, resolve, win32 } from "node:path"
import { promisify } from "node:util"
import { normalizePath } from "#server/runtime/file/path.ts"

/**
 * Resolves links, corrects upper and lower case, and completes short names such as "C:\Users\ADMINI~1". Rejects if the
 * path does not exist.
 */
export async function realPath(path: string) {
  // Programs take "link/.." for the folder with the link's target. Node would drop both names, as Windows does.
  const mayLeaveLink = process.platform !== "win32" && path.split("/").includes("..")
  // Linux is case-sensitive, so the system's answer is enough.
  if (process.platform === "linux" || mayLeaveLink) return askSystem(path)
  return correctCase(await promisify(followLinks)(path))
}

/** A synchronous version of `realPath`, which blocks the whole process. */
export function realPathSync(path: string) {
  const followed = realpathSync(path)
  try {
    return combineRealPaths(followed, realpathSync.native(followed))
  } catch {
    // Some virtual disks only know their paths as they are written.
    return followed
  }
}

/** The real path of a file that need not exist. Follows links even if their target is missing. */
export async function resolveLinks(path: string, links = 0): Promise<string> {
  const known = await realPath(path).catch(() => undefined)
  const parent = dirname(path)
  if (known !== undefined || parent === path) return known ?? path
  const place = join(await resolveLinks(parent, links), basename(path))
  const target = await readlink(place).catch(() => undefined)
  // 40 is the limit of Linux too; it ends circular links.
  if (target === undefined || links === 40) return place
  return resolveLinks(resolve(dirname(place), target), links + 1)
}

/** Corrects upper and lower case in a path without links. */
const correctCase = async (followed: string) =>
  process.platform === "linux" ? followed : combineRealPaths(followed, await askSystem(followed).catch(() => followed))

/**
 * Combines two results: Node resolves links but leaves "c:\PAPERS" as typed. The system returns the right case, but
 * replaces a network drive by its share, where cmd.exe can't work. Then the drive is kept.
 */
export function combineRealPaths(followed: string, named: string, platform = process.platform) {
  const { root } = (platform === "win32" ? win32 : posix).parse(followed)
  if (foldCase(named).startsWith(foldCase(root))) return named
  const typed = followed.slice(root.length)
  const spelled = named.slice(named.length - typed.length)
  return normalizePath(root + (foldCase(spelled) === foldCase(typed) ? spelled : typed), platform)
}

const foldCase = (path: string) => path.normalize("NFC").toLowerCase()
