// Functions for paths that don't access the disk.

import { posix, win32 } from "node:path"
import { fileTypeOf } from "#common/file-name/file-type.ts"
import { isWindowsName } from "#common/file-name/windows-name.ts"

const rulesOf = (platform: NodeJS.Platform) => (platform === "win32" ? win32 : posix)

/** Whether the path is `parent` itself or below it. */
export function contains(parent: string, path: string, platform = process.platform) {
  const { isAbsolute, relative, sep } = rulesOf(platform)
  const relativePath = relative(parent, path)
  return relativePath !== ".." && !relativePath.startsWith(`..${sep}`) && !isAbsolute(relativePath)
}

/** Compares two absolute paths. Ignores case on Windows. */
export const isSamePath = (one: string, other: string, platform = process.platform) =>
  rulesOf(platform).relative(one, other) === ""

/** Replaces backslashes by slashes on Windows, for git, rules and patterns. Elsewhere, they are normal characters. */
export const withSlashes = (path: string, platform = process.platform) =>
  platform === "win32" ? path.replaceAll("\\", "/") : path

/** On Windows, converts "/c/papers", as Unix shells write it, to "C:\papers". Other texts stay as they are. */
export function windowsPath(text: string, platform = process.platform) {
  const drive = platform === "win32" ? /^\/(?:(?:cygdrive|mnt)\/)?([a-z]):?(?:\/|$)/i.exec(text) : null
  return drive === null ? text : normalizePath(`${drive[1]}:\\${text.slice(drive[0].length)}`, platform)
}

/** Normalises an absolute Windows path: backslashes, an upper-case drive letter, and no prefix for long paths. */
export function normalizePath(path: string, platform = process.platform) {
  if (platform !== "win32") return path
  const plain = path.replace(/^\\\\\?\\(?:UNC(\\)|(?=[a-z]:))/i, (_, share = "") => share && "\\\\")
  return win32.resolve(plain).replace(/^[a-z]:/, (drive) => drive.toUpperCase())
}

/** Does the same for a pattern such as "c:/papers/*". */
export function normalizePathPattern(pattern: string, platform = process.platform) {
  if (platform !== "win32" || pattern === "*") return pattern
  const folder = /^(.*)[\\/]\*$/s.exec(pattern)?.[1]
  if (folder === undefined) return normalizePath(pattern, platform)
  return win32.join(normalizePath(/^[a-z]:$/i.test(folder) ? `${folder}\\` : folder, platform), "*")
}

/** Returns the first name in a path that a file can't have on Windows. */
export function findInvalidName(path: string, platform = process.platform) {
  if (platform !== "win32") return undefined
  const names = path.slice(win32.parse(path).root.length).split(/[\\/]/)
  return names.find((name) => !/^\.{0,2}$/.test(name) && !isWindowsName(name))
}

/**
 * Returns the computer whose files a path names, if that is another one: a Windows share, or a folder that the system
 * mounts on first access. To look up such a path contacts that computer, and Windows also sends it the user's login.
 */
export function hostOf(path: string, platform = process.platform) {
  // The kernel's own form, "\??\UNC\nas\share", counts as a computer too.
  const hostPattern =
    platform === "win32" ? /^(?:[\\/]{2}|\\\?\?\\)([^\\/]+)/ : /^\/(?:net|afs|Network\/Servers)\/([^/]+)/
  const place = platform === "win32" ? path : posix.normalize(path).replace(/^(\/proc\/[^/]+\/root)+(?=\/)/, "")
  return hostPattern.exec(place)?.[1]?.toLowerCase()
}

/** Whether a path names a computer that the folder isn't on. It is contacted only after the user has agreed. */
export const isOnOtherHost = (directory: string, path: string) => ![undefined, hostOf(directory)].includes(hostOf(path))

/** Removes the name of a stream: Windows also opens ".env" as ".env::$DATA". */
export const withoutStream = (path: string, platform = process.platform) =>
  platform === "win32" ? path.replace(/(?<!^[a-z]):[^\\/]*$/i, "") : path

/** The media type for a file's extension. */
export const mimeType = (name: string) => fileTypeOf(name)?.mime ?? "application/octet-stream"
