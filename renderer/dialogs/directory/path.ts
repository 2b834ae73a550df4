// Handles paths of a server's file system, which may be another than the page's. They are written with "/" throughout.

import { pathKey } from "#renderer/kit/path-key.ts"

export const normalizePickerDrive = (path: string) => path.replaceAll("\\", "/").replace(/^[a-z]:$/i, "$&/")

/** Returns "/", "C:/", "//server/share", "//" while server or share is missing, or "" for a relative path. */
export const pickerRoot = (path: string) =>
  /^(\/\/[^/]+\/[^/]+|\/\/|\/|[a-z]:\/)/i.exec(normalizePickerDrive(path))?.[0] ?? ""

/** Removes separators at the end, except from a root. */
export function trimPickerPath(path: string) {
  const trimmed = normalizePickerDrive(path).replace(/\/+$/, "")
  const root = pickerRoot(path)
  return trimmed.length < root.length ? root : trimmed
}

/** Returns the same text for all spellings of a directory. ".." stops at the root. */
export function canonicalPickerPath(path: string) {
  const key = pathKey(path)
  const root = pickerRoot(key)
  const names: string[] = []
  for (const name of key.slice(root.length).split("/")) {
    if (name === "..") names.pop()
    else if (name !== "" && name !== ".") names.push(name)
  }
  return joinPickerPath(root, names.join("/"))
}

export function joinPickerPath(directory: string, path: string) {
  const base = trimPickerPath(directory)
  const rest = trimSlashes(path)
  return base && rest && !base.endsWith("/") ? `${base}/${rest}` : base + rest
}

export const trimSlashes = (path: string) => path.replaceAll("\\", "/").replace(/^\/+|\/+$/g, "")

export function pickerParent(path: string) {
  const trimmed = trimPickerPath(path)
  return trimmed.slice(0, Math.max(pickerRoot(trimmed).length, trimmed.lastIndexOf("/")))
}

/** Returns "" for the base itself, and undefined for a path outside it. */
export function pickerRelativePath(base: string | undefined, path: string) {
  if (!base) return undefined
  const namesOf = (path: string) => canonicalPickerPath(path).replace(/\/$/, "").split("/")
  const baseNames = namesOf(base)
  const pathNames = namesOf(path)
  const foldCase = (name?: string) => (isWindowsPath(base) ? name?.toLowerCase() : name)
  const isWithin =
    isWindowsPath(base) === isWindowsPath(path) &&
    baseNames.every((name, at) => foldCase(name) === foldCase(pathNames[at]))
  return isWithin ? pathNames.slice(baseNames.length).join("/") : undefined
}

export const treePathWithin = (base: string | undefined, path: string) => pickerRelativePath(base, path) !== undefined

/** Returns the path as the server's own system writes it. */
export function nativePickerPath(path: string) {
  const trimmed = trimPickerPath(path)
  return isWindowsPath(trimmed) ? trimmed.replaceAll("/", "\\") : trimmed
}

/** Shortens the home directory to "~" if the typed text begins with it. */
export function displayPickerPath(path: string, typed: string, home: string) {
  const relative = typed.startsWith("~") ? pickerRelativePath(home, path) : undefined
  return relative === undefined ? trimPickerPath(path) : joinPickerPath("~", relative)
}

/** Returns the first line, without the quotes of a copied path, and with the "～" of an input method as "~". */
export const cleanPickerInput = (typed: string) =>
  (typed.trim().split(/[\r\n]/)[0] ?? "")
    .replace(/\p{Cc}/gu, "")
    .trim()
    .replace(/^(["'])(.*)\1$/, "$2")
    .replace(/^～(?=$|[/\\])/, "~")

export function pickerAbsoluteInput(typed: string, home: string, current: string) {
  const path = expandHome(typed, home)
  return canonicalPickerPath(pickerRoot(path) ? path : joinPickerPath(current, path))
}

/** Returns the query for the server's file search under `root`. */
export function pickerFileSearchQuery(root: string, typed: string, home: string) {
  const base = normalizePickerDrive(root).replace(/\/+$/, "")
  const path = expandHome(typed, home).replace(/\/+$/, "")
  if (path === base) return ""
  return path.startsWith(`${base}/`) ? path.slice(base.length + 1) : path
}

function expandHome(typed: string, home: string) {
  const path = normalizePickerDrive(typed)
  return home && /^~(\/|$)/.test(path) ? joinPickerPath(home, path.slice(1)) : path
}

/** Whether the path is on a drive or a network share, where case doesn't matter. */
const isWindowsPath = (path: string) => pickerRoot(path).length > 1
