// Paths as shown to the user. The server may run on another operating system than the page, so both separators count.

import { splitCharacters } from "#renderer/kit/characters.ts"

/** Returns the last segment, ignoring a separator at the end. */
export const getFilename = (path: string | undefined) => split(path).name

/** Returns the part before the last segment, with its separator, so that the two can be shown side by side. */
export const getDirectory = (path: string | undefined) => split(path).directory

/** Returns the path relative to the directory, or the whole path if it lies outside. */
export function relativeTo(directory: string | undefined, path: string) {
  if (!directory) return path
  const root = directory.replace(/[/\\]$/, "")
  return path.startsWith(root) && /[/\\]/.test(path.charAt(root.length)) ? path.slice(root.length + 1) : path
}

/** Shortens a file name to `maxLength` characters, and keeps its extension if possible. */
export function getFilenameTruncated(path: string | undefined, maxLength = 20) {
  const name = getFilename(path)
  const all = splitCharacters(name)
  if (all.length <= maxLength) return name
  const dot = all.lastIndexOf(".")
  const extension = dot > 0 ? all.slice(dot) : []
  const room = maxLength - extension.length - 1
  const shortened = room > 0 ? [...all.slice(0, room), "…", ...extension] : [...all.slice(0, maxLength - 1), "…"]
  return shortened.join("")
}

function split(path = "") {
  let end = path.length
  while (end > 0 && "/\\".includes(path.charAt(end - 1))) end--
  const trimmed = path.slice(0, end)
  const start = Math.max(trimmed.lastIndexOf("/"), trimmed.lastIndexOf("\\")) + 1
  return { directory: trimmed.slice(0, start), name: trimmed.slice(start) }
}
