// One folder, one name: conversations, locks and open folders are known by it.

import { realpath as followLinks } from "node:fs"
import { realpath as askSystem } from "node:fs/promises"
import { posix, win32 } from "node:path"
import { promisify } from "node:util"
import { normalizePath } from "#server/runtime/file/path.ts"

/** The path without links, in the letters that the disk has. Rejects when nothing is there. */
export async function realPath(path: string) {
  // Only here do two spellings never name one folder.
  return process.platform === "linux" ? askSystem(path) : spelledByDisk(await promisify(followLinks)(path))
}

/** Mends the letters of a path whose links have been followed. */
export const spelledByDisk = async (followed: string) =>
  process.platform === "linux" ? followed : spelledAs(followed, await askSystem(followed).catch(() => followed))

/**
 * Node leaves "c:\PAPERS" as it was typed. The system knows the letters, but also turns a network drive into the share
 * behind it, where cmd.exe can't work: the drive is kept then.
 */
export function spelledAs(followed: string, named: string, platform = process.platform) {
  const { root } = (platform === "win32" ? win32 : posix).parse(followed)
  if (fold(named).startsWith(fold(root))) return named
  const typed = followed.slice(root.length)
  const spelled = named.slice(named.length - typed.length)
  return normalizePath(root + (fold(spelled) === fold(typed) ? spelled : typed), platform)
}

const fold = (path: string) => path.normalize("NFC").toLowerCase()
