// Checks the paths of project files, so that a project can be exported to any file system, also a case-insensitive one.

import { latexPath, latexTransferPath, parentPaths } from "#common/latex/path.ts"
import { messageText } from "#common/native/message-text.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import type { FileKind } from "#desktop/local/latex/files/kind.ts"

interface Entry {
  path: string
  kind: FileKind
}

/** The limit of common file systems, which is 85 Chinese characters. */
export const MAX_NAME_BYTES = 255

export function requirePath(raw: string) {
  const path = latexPath(raw)
  if (!path) throw new HttpError("invalid", messageText("local.badPath", { path: raw }))
  if (path.split("/").some((name) => Buffer.byteLength(name) > MAX_NAME_BYTES))
    throw new HttpError("invalid", messageText("local.longName", { path: raw }))
  return path
}

export function requireNewPath(raw: string) {
  const path = requirePath(raw)
  if (!latexTransferPath(path)) throw new HttpError("invalid", messageText("local.notOnWindows", { path: raw }))
  return path
}

/**
 * Returns a function that adds a path, or throws if it conflicts with an existing one. A folder exists implicitly if a
 * file is in it.
 */
export function createPathClaims(existing: readonly Entry[]) {
  const entriesByPath = new Map<string, Entry & { isImplied?: true }>()

  function addEntry(entry: Entry) {
    for (const path of parentPaths(entry.path))
      if (!entriesByPath.has(pathKey(path)))
        entriesByPath.set(pathKey(path), { path, kind: "directory", isImplied: true })
    entriesByPath.set(pathKey(entry.path), entry)
  }

  existing.forEach(addEntry)
  return (entry: Entry) => {
    for (const path of [...parentPaths(entry.path), entry.path]) {
      const existingEntry = entriesByPath.get(pathKey(path))
      if (!existingEntry) break
      if (existingEntry.path !== path)
        throw new HttpError("conflict", messageText("local.onlyCase", { path, other: existingEntry.path }))
      const canShare =
        path === entry.path ? existingEntry.isImplied && entry.kind === "directory" : existingEntry.kind === "directory"
      if (!canShare) throw new HttpError("conflict", messageText("local.pathTaken", { path }))
    }
    addEntry(entry)
  }
}

const pathKey = (path: string) => path.toLowerCase()
