// Decides which files of a local folder may be uploaded.

import { readdir, realpath, stat } from "node:fs/promises"
import { extname, isAbsolute, join, posix, relative, sep } from "node:path"
import { createPathIndex, latexTransferPath, latexUploadJunk } from "#common/latex/path.ts"
import { messageText } from "#common/native/message-text.ts"
import { holdsKeys } from "#common/safety/protected-file.ts"
import type { SkippedFile, SourceFile, SourceRequest } from "#desktop/cloud/import/latex/source/source.ts"

const artifacts = new Set(
  ".aux .bbl .bcf .blg .dvi .fdb_latexmk .fls .glg .glo .idx .ilg .ind .lof .log .lot .nav .out .snm .synctex .toc .vrb .xdv".split(
    " "
  )
)
const artifactNames = /\.(synctex\.gz|synctex\(busy\)|run\.xml)$/i
/** Hidden files and folders, installed packages, and keys that `holdsKeys` doesn't know for certain. */
const PRIVATE_NAME = /^\.|^(node_modules|id_\w+\.pub)$|\.(env|key)$/i

export const privateSourcePath = (path: string) =>
  holdsKeys(path) || path.split(/[/\\]/).some((name) => PRIVATE_NAME.test(name))

export async function collectLatexSource(
  root: string,
  { limit, totalBytes, excludePrivate }: Pick<SourceRequest, "limit" | "totalBytes" | "excludePrivate">
) {
  const files = new Map<string, SourceFile>()
  const skipped: SkippedFile[] = []
  let total = 0

  async function visit(folder: string) {
    const entries = await readdir(join(root, folder), { withFileTypes: true })
    for (const entry of entries.sort((left, right) => left.name.localeCompare(right.name))) {
      const localPath = folder + entry.name
      if (latexUploadJunk(localPath) || (excludePrivate && privateSourcePath(localPath))) continue
      if (entry.isSymbolicLink()) skipped.push({ path: localPath, reason: "不跟随符号链接" })
      else if (entry.isDirectory()) await visit(`${localPath}/`)
      else if (entry.isFile() && !isArtifact(entry.name)) await add(localPath)
    }
  }

  async function add(localPath: string) {
    const path = latexTransferPath(localPath)
    if (!path) return void skipped.push({ path: localPath, reason: "路径含项目不支持的字符" })
    if (files.has(path)) return void skipped.push({ path: localPath, reason: `与 ${path} 重名` })
    const absolute = join(root, localPath)
    const { size } = await stat(absolute)
    total += size
    if (total > totalBytes) throw new Error(messageText("cloud.folderLarge"))
    files.set(path, { path, absolute, size })
    if (files.size > limit) throw new Error(messageText("cloud.folderFiles", { limit }))
  }

  await visit("")
  return { files: [...files.values()], skipped }
}

/**
 * Returns a function that finds the path of a file or folder below the root, in any letter case and Unicode
 * normalization. It reads each folder only once, because tens of thousands of words in a thesis could name an image.
 */
export function createPathLookup(root: string) {
  const listings = new Map<string, Promise<(name: string) => string | undefined>>()

  async function list(folder: string) {
    const names = await readdir(join(root, folder)).catch(() => [])
    const namesByNormal = new Map(names.map((name) => [name.normalize("NFC"), name]))
    const findNormal = createPathIndex(namesByNormal.keys())
    return (name: string) => namesByNormal.get(findNormal(name) ?? "")
  }

  return async function findLocal(path: string): Promise<string | undefined> {
    const parent = posix.dirname(path)
    const folder = parent === "." ? "" : await findLocal(parent)
    if (folder === undefined) return undefined
    const listing = listings.get(folder) ?? list(folder)
    listings.set(folder, listing)
    const name = (await listing)(posix.basename(path))
    return name === undefined ? undefined : posix.join(folder, name)
  }
}

/**
 * Returns the regular file at this path if it lies inside the root after following links. The root must be a real path.
 */
export async function insideFile(root: string, path: string): Promise<SourceFile | undefined> {
  // Errors are expected: most candidates don't exist, and the caller reports missing files.
  const absolute = await realpath(join(root, path)).catch(() => undefined)
  if (!absolute) return undefined
  const relativePath = relative(root, absolute)
  if (relativePath.split(sep)[0] === ".." || isAbsolute(relativePath)) return undefined
  const status = await stat(absolute)
  return status.isFile() ? { path, absolute, size: status.size } : undefined
}

const isArtifact = (name: string) => artifacts.has(extname(name).toLowerCase()) || artifactNames.test(name)
