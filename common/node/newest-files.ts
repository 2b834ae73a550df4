// Lists the newest files of a folder, for the panel that shows what a conversation has made.

import { readdir, stat } from "node:fs/promises"
import { basename, join, relative, sep } from "node:path"
import { MAX_LISTED_FILES } from "#common/limits.ts"
import type { ListedFile } from "#common/records/file.ts"

const MAX_DEPTH = 5
/** At most this many files are read, and the newest of them are listed, so that the agent's latest files are included. */
const MAX_WALKED_FILES = 10_000
const MAX_WALKED_FOLDERS = 5_000
/** The remaining files of a larger folder come last. Otherwise a folder of data would displace the results beside it. */
const FIRST_SHARE = 1_000
/** Few, because all files of a process wait in the same queue, and a disk can be slow. */
const MAX_READ_AT_ONCE = 16
const SKIPPED_FOLDERS = new Set(["node_modules", "__pycache__", "venv"])

type ReportUnreadable = (path: string, error: unknown) => void

interface Options {
  /** Returns whether a file or folder may be listed. */
  isPermitted?: (path: string) => boolean
  /** Called for a file or subfolder that exists, but can't be read. */
  onUnreadable: ReportUnreadable
}

/** `top` is a real path. Rejects if this folder itself can't be read. */
export async function listNewestFiles(top: string, { isPermitted = () => true, onUnreadable }: Options) {
  async function describe(path: string): Promise<ListedFile | undefined> {
    const status = await readOrSkip(path, stat(path), onUnreadable)
    if (!status) return undefined
    const name = relative(top, path).replaceAll(sep, "/")
    return { path: name, name: basename(path), size: status.size, modified: status.mtimeMs }
  }

  const folders = [{ directory: top, depth: 0 }]
  const paths: string[] = []
  const remaining: string[] = []
  let folderCount = 0
  // Breadth first, so that files missing from the list of a huge folder are deep ones. Links count neither as files nor
  // as folders, so every path here is a real path.
  for (const { directory, depth } of folders) {
    const entries = await readOrSkip(directory, readdir(directory, { withFileTypes: true }), onUnreadable)
    if (!entries && depth === 0) throw new Error("Not a directory")
    const shown = (entries ?? []).filter(
      ({ name }) => !name.startsWith(".") && !SKIPPED_FOLDERS.has(name) && isPermitted(join(directory, name))
    )
    const files = shown.filter((entry) => entry.isFile()).map(({ name }) => join(directory, name))
    paths.push(...files.slice(0, FIRST_SHARE))
    remaining.push(...files.slice(FIRST_SHARE, MAX_WALKED_FILES))
    if (paths.length >= MAX_WALKED_FILES || ++folderCount === MAX_WALKED_FOLDERS) break
    if (depth === MAX_DEPTH) continue
    for (const entry of shown)
      if (entry.isDirectory()) folders.push({ directory: join(directory, entry.name), depth: depth + 1 })
  }

  const found: ListedFile[] = []
  const walked = [...paths, ...remaining].slice(0, MAX_WALKED_FILES)
  for (let at = 0; at < walked.length; at += MAX_READ_AT_ONCE) {
    const described = await Promise.all(walked.slice(at, at + MAX_READ_AT_ONCE).map(describe))
    found.push(...described.filter((file) => file !== undefined))
  }
  return found.sort((one, other) => other.modified - one.modified).slice(0, MAX_LISTED_FILES)
}

/** Returns undefined if the reading fails. A file that is missing isn't reported: a compile may have deleted it. */
export async function readOrSkip<Value>(path: string, reading: Promise<Value>, onUnreadable: ReportUnreadable) {
  try {
    return await reading
  } catch (error) {
    if (!(error instanceof Error && "code" in error && error.code === "ENOENT")) onUnreadable(path, error)
    return undefined
  }
}
