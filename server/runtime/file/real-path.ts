// Finds the one canonical path of a folder, which identifies conversations, locks and open folders.

import { realpath as followLinks, realpathSync } from "node:fs"
import { realpath as askSystem, readlink } from "node:fs/promises"
import { basename, dirname, isAbsolute, join, posix, resolve, win32 } from "node:path"
import { promisify } from "node:util"
import { normalizePath } from "#server/runtime/file/path.ts"

/**
 * Resolves links, corrects upper and lower case, and completes short names such as "C:\Users\ADMINI~1". Rejects if the
 * path does not exist.
 */
export async function realPath(path: string) {
  // For "link/..", programs take the folder with the link's target. Node takes that with the link, as Windows does.
  if (process.platform !== "win32") return askSystem(path)
  const followed = await promisify(followLinks)(path)
  // Some virtual disks only know their paths as they are written.
  return combineRealPaths(followed, await askSystem(followed).catch(() => followed))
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
export function resolveLinks(path: string) {
  // The limit of Linux too; it ends circular links.
  let linksLeft = 40
  const resolveFrom = async (path: string): Promise<string> => {
    const known = await realPath(path).catch(() => undefined)
    const parent = dirname(path)
    if (known !== undefined || parent === path) return known ?? path
    const place = join(await resolveFrom(parent), basename(path))
    const target = await readlink(place).catch(() => undefined)
    if (target === undefined || linksLeft-- <= 0) return place
    return resolveFrom(targetPath(dirname(place), target))
  }
  return resolveFrom(path)
}

/** Keeps "link/.." in the target of a link, because `resolve` would drop both names. */
function targetPath(folder: string, target: string) {
  if (process.platform === "win32") return resolve(folder, target)
  return isAbsolute(target) ? target : `${folder}/${target}`
}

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
