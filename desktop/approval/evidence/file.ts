// Finds out which files an operation really accesses, and how it changes them.

import { isUtf8 } from "node:buffer"
import { lstat, readFile, realpath, stat } from "node:fs/promises"
import { basename, dirname, join, relative, resolve } from "node:path"
import { isApprovalProtectedPath, isUsedAutomatically } from "#common/safety/protected-file.ts"
import type { ToolOperation } from "#desktop/approval/evidence/evidence.ts"
import { isInside } from "#desktop/shell/files/path.ts"

const MAX_FILE_BYTES = 6000

/** Returns whether all absolute paths lead to unprotected files in the folder, even through links. */
export async function verifyPaths(directory: string, paths: readonly string[], action: "read" | "edit") {
  const root = await realpath(directory).catch(() => undefined)
  if (root === undefined) return false
  const isProtected = (path: string) =>
    isApprovalProtectedPath(path) || (action === "edit" && isUsedAutomatically(relative(root, path)))
  for (const path of paths) {
    const realPath = await (action === "edit" ? resolveEditedPath(path) : resolveExistingPath(path))
    if (realPath === undefined || !isInside(root, realPath) || (realPath !== root && isProtected(realPath)))
      return false
  }
  return true
}

const resolveExistingPath = (path: string) => realpath(path).catch(() => undefined)

/**
 * Resolves the path of a file to write. A new file is in its resolved folder. A link without a target is refused,
 * because writing would follow it.
 */
async function resolveEditedPath(path: string) {
  if (await lstat(path).catch(() => undefined)) return resolveExistingPath(path)
  const folder = await resolveExistingPath(dirname(path))
  return folder && join(folder, basename(path))
}

/** Returns the absolute path of a file tool's target, resolved as the tool does it. */
export function operationPath(directory: string, { tool, input }: ToolOperation) {
  const path = input["filePath"]
  return typeof path === "string" && ["read", "edit", "write"].includes(tool) ? resolve(directory, path) : undefined
}

/** Returns the complete text before and after the change, or undefined if it can't be predicted exactly. */
export async function writeEffect(path: string, { tool, input }: ToolOperation) {
  const before = await readText(path)
  if (before === undefined) return undefined
  const { content, oldString, newString, replaceAll } = input
  if (tool === "write") return typeof content === "string" ? { before, after: content } : undefined
  if (tool !== "edit" || typeof oldString !== "string" || typeof newString !== "string" || !oldString) return undefined

  // The tool replaces text with "\n" line ends, and restores the file's own afterwards.
  const withToolLineEnds = (text: string) => (before.includes("\r\n") ? text.replaceAll("\r\n", "\n") : text)
  const pieces = withToolLineEnds(before).split(withToolLineEnds(oldString))
  const isFound = pieces.length === 2 || (pieces.length > 2 && replaceAll === true)
  return isFound ? { before, after: pieces.join(withToolLineEnds(newString)) } : undefined
}

/** Returns "" if the file doesn't exist yet. */
async function readText(path: string) {
  const status = await stat(path, { throwIfNoEntry: false })
  if (!status) return ""
  if (!status.isFile() || status.size > MAX_FILE_BYTES) return undefined
  const bytes = await readFile(path)
  return isUtf8(bytes) ? bytes.toString() : undefined
}
