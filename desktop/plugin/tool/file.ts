// Reads the user's local files for tools, and saves files for them.

import { existsSync, openAsBlob } from "node:fs"
import { mkdir, readdir, stat } from "node:fs/promises"
import { homedir } from "node:os"
import { basename, dirname, join, relative, resolve } from "node:path"
import { compareNames } from "#common/file-name/name-order.ts"
import { toolFailure } from "#common/tool/tool-failure.ts"
import { saveResponse } from "#desktop/cloud/save-file.ts"
import type { ToolContext, ToolScope } from "#desktop/plugin/tool/tool.ts"

export const pathIn = ({ directory }: ToolContext, path: string) =>
  resolve(directory, path.replace(/^~(?=[/\\])/, homedir))

/** Hidden files and folders, the lock files of open Word documents, and installed packages. */
const HIDDEN = /(^|[/\\])(\.|~\$|node_modules[/\\])/

/** Returns the files at these paths. A folder stands for the files in it with matching names. */
export async function filesToRead(
  { context }: ToolScope,
  inputPaths: readonly string[],
  namePattern: RegExp,
  /** Whether to include the files in subfolders. */
  { recursive = false } = {}
) {
  const paths = [...new Set(inputPaths.map((path) => pathIn(context, path)))]
  await context.askToReadFiles(paths)

  const files: string[] = []
  for (const path of paths) {
    const isFolder = (await stat(path, { throwIfNoEntry: false }))?.isDirectory()
    const entries = isFolder ? await readdir(path, { recursive, withFileTypes: true }) : []
    const found = entries.filter((entry) => !entry.isDirectory())
    const listed = found
      .map(({ parentPath, name }) => relative(path, join(parentPath, name)))
      .filter((name) => namePattern.test(name) && !HIDDEN.test(name))
      .sort(compareNames)
    files.push(...(isFolder ? listed.map((name) => join(path, name)) : [path]))
  }
  // Some of those in a folder may hold keys.
  await context.askToReadFiles(files)
  return files
}

export async function openFile(path: string) {
  if (!(await stat(path, { throwIfNoEntry: false }))?.isFile()) throw toolFailure("notFound", `文件不存在：${path}`)
  return new File([await openAsBlob(path)], basename(path))
}

/**
 * Saves a file after asking the user. It checks the target before the download starts, and replaces an existing file
 * only with `overwrite`.
 */
export async function saveTo(
  { context, options }: ToolScope,
  { destination, overwrite = false }: { destination: string; overwrite?: boolean | undefined },
  fetch: () => Promise<Response>
) {
  const path = pathIn(context, destination)
  await context.askToEditFile(path)
  const existing = await stat(path, { throwIfNoEntry: false })
  if (existing?.isDirectory()) throw toolFailure("exists", `${path} 是文件夹，请给出包含文件名的路径`)
  const checkTarget = () => {
    options.signal.throwIfAborted()
    if (!overwrite && existsSync(path))
      throw toolFailure("exists", `${path} 已存在，未覆盖；请换一个文件名，或在确需替换时传入 overwrite`)
  }
  checkTarget()
  await mkdir(dirname(path), { recursive: true })
  // Checks again during the download, because another download or the user may create the file meanwhile.
  const bytes = await saveResponse(await fetch(), path, checkTarget)
  // The conversation's list of files reads both fields.
  return { path, bytes }
}
