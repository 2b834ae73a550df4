// Functions for paths that don't access the disk.

import { extname, posix, win32 } from "node:path"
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

const mimeTypes: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".bmp": "image/bmp",
  ".avif": "image/avif",
  ".ico": "image/x-icon",
  ".tif": "image/tiff",
  ".tiff": "image/tiff",
  ".heic": "image/heic",
  ".svg": "image/svg+xml",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".ogg": "audio/ogg",
  ".m4a": "audio/mp4",
  ".aac": "audio/aac",
  ".flac": "audio/flac",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
  ".mov": "video/quicktime",
  ".txt": "text/plain",
  ".md": "text/markdown",
  ".tex": "text/x-tex",
  ".bib": "text/x-bibtex",
  ".csv": "text/csv",
  ".tsv": "text/tab-separated-values",
  ".html": "text/html",
  ".htm": "text/html",
  ".css": "text/css",
  ".js": "text/javascript",
  ".mjs": "text/javascript",
  ".yaml": "text/yaml",
  ".yml": "text/yaml",
  ".xml": "application/xml",
  ".json": "application/json",
  ".map": "application/json",
  ".webmanifest": "application/manifest+json",
  ".wasm": "application/wasm",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
  ".zip": "application/zip",
  ".pdf": "application/pdf",
  ".doc": "application/msword",
  ".docx": "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ".xls": "application/vnd.ms-excel",
  ".xlsx": "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  ".ppt": "application/vnd.ms-powerpoint",
  ".pptx": "application/vnd.openxmlformats-officedocument.presentationml.presentation"
}

/** The media type for a file's extension. */
export const mimeType = (name: string) => mimeTypes[extname(name).toLowerCase()] ?? "application/octet-stream"
