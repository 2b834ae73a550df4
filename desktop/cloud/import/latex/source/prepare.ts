// Finds out which files of a local source would be uploaded. It neither uses the network nor changes a file.

import { readdir, readFile, realpath } from "node:fs/promises"
import { basename, dirname, join, relative, sep } from "node:path"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { createPathIndex, isDocument, latexTransferPath, latexUploadJunk, sharedFolder } from "#common/latex/path.ts"
import { messageText } from "#common/native/message-text.ts"
import { messageOf } from "#desktop/cloud/import/failure.ts"
import {
  collectLatexSource,
  createPathLookup,
  insideFile,
  privateSourcePath
} from "#desktop/cloud/import/latex/source/collect.ts"
import {
  compiledOutputs,
  foldersOf,
  latexDependencies,
  projectDependencies
} from "#desktop/cloud/import/latex/source/dependencies.ts"
import type { SourceText } from "#desktop/cloud/import/latex/source/references.ts"
import type { PreparedSource, SourceFile, SourceRequest } from "#desktop/cloud/import/latex/source/source.ts"

/**
 * Returned with the result and doesn't stop the import. Choosing the main file instead helps
 * because its own folder then becomes the root.
 */
const LAYOUT_WARNING =
  "源码目录顶层没有 .tex，主文件在子目录里。Lambrek从项目根目录编译，主文件里的相对路径可能找不到；编译失败时请把主 .tex 文件作为 source 重新导入。"

/** Beside a main file, other folders may belong to something else, whose pictures can have the same names. */
const PICTURE_FOLDER = /^(fig|im(age|g)|pic|graphic|logo|插?[图圖])/i

/**
 * A main file brings only what it needs, found by following its references. A folder brings
 * everything that was collected, and its references only tell what is missing. The archive code is
 * loaded only for a zip.
 */
export async function prepareSource(request: SourceRequest): Promise<PreparedSource> {
  if (request.kind === "zip") return (await import("#desktop/cloud/import/latex/source/archive.ts")).prepareZip(request)
  return request.kind === "main" ? prepareMain(request) : prepareFolder(request)
}

/**
 * Starts with the main file alone. `latexDependencies` gets the rest through `find`, which records
 * a file in `foundFiles`, and `read`, which can read only what is recorded there.
 */
async function prepareMain({ source, limit, totalBytes, excludePrivate }: SourceRequest) {
  // Resolved so that `relative(root, file.absolute)` compares two real paths. If the root were
  // itself a link, files inside it would seem to lie elsewhere.
  const root = await realpath(dirname(source))
  const foundFiles = new Map<string, SourceFile>()
  const findLocal = createPathLookup(root)
  async function findAndAdd(wanted: string) {
    const localPath = await findLocal(wanted)
    const path = latexTransferPath(localPath)
    if (localPath === undefined || !path || latexUploadJunk(path)) return undefined
    const file = await insideFile(root, localPath)
    // A link with a harmless name can point to a private file.
    if (!file || (excludePrivate && [path, relative(root, file.absolute)].some(privateSourcePath))) return undefined
    // The file is recorded under the path by which it was found, while `absolute` leads to its
    // contents. A link `in.tex` to `real.tex` is thus uploaded as `in.tex`.
    foundFiles.set(path, { ...file, path })
    return path
  }

  const main = latexTransferPath(basename(source))
  // A backslash in a file name becomes a slash, so `a\b.tex` would move into a folder `a`, and its
  // relative paths would no longer fit.
  if (!main || main.includes("/")) throw new Error(messageText("cloud.mainName"))
  const mainFile = await insideFile(root, basename(source))
  if (!mainFile) throw new Error(messageText("cloud.mainElsewhere"))
  // Must come before the search, because reading a path that isn't recorded throws.
  foundFiles.set(main, { ...mainFile, path: main })

  const { missing, outside, ...needed } = await latexDependencies([main], {
    find: findAndAdd,
    read: (path) => textAt(foundFiles, path),
    folders: [...(await readdir(root)).filter((name) => PICTURE_FOLDER.test(name)), ...(await packageFolders(root))]
  })
  const files = needed.files.flatMap((path) => foundFiles.get(path) ?? [])
  if (files.length > limit) throw new Error(messageText("cloud.manyReferences", { count: limit }))
  if (files.reduce((sum, { size }) => sum + size, 0) > totalBytes) throw new Error(messageText("cloud.largeReferences"))
  // A .bbl that is already among the files is uploaded with them, so it isn't returned a second
  // time.
  const fallbacks = needed.bbl.filter((path) => !needed.files.includes(path))
  return { files, bblFiles: await contentsOf(foundFiles, fallbacks), main, missing, outside, skipped: [] }
}

/** Returns the folders of the project's own packages. */
async function packageFolders(root: string) {
  // A project without a `texmf` folder is normal, so a failure counts as having no subfolders.
  const entries = await readdir(join(root, "texmf"), { recursive: true, withFileTypes: true }).catch(() => [])
  const folders = entries.filter((entry) => entry.isDirectory())
  // For `texmf/tex/latex`, this gives `texmf`, `texmf/tex` and `texmf/tex/latex`, with forward
  // slashes on Windows too.
  return [
    "texmf",
    ...folders.map(({ parentPath, name }) => relative(root, join(parentPath, name)).replaceAll(sep, "/"))
  ]
}

async function prepareFolder(request: SourceRequest) {
  const { source, dropsTopFolder, excludePrivate } = request
  const root = await realpath(source)
  // The request's limits are enforced here: nothing further down checks the number or size of the
  // files.
  const collected = await collectLatexSource(root, request).catch((cause: unknown) => {
    const reason = messageOf(cause, messageText("cloud.folderUnreadable"))
    throw new Error(messageText("cloud.folderFailed", { reason }), { cause })
  })
  const texts: SourceText[] = []
  for (const { path, absolute } of collected.files)
    if (isDocument(path)) texts.push({ path, text: decodeAnyEncoding(await readFile(absolute)) })
  if (texts.length === 0) throw new Error(messageText("cloud.folderNoTex"))

  const outputs = compiledOutputs(pathsOf(collected.files), texts)
  // Removed before the index is built, so that references are matched only against files that will
  // be uploaded.
  const files = collected.files.filter(({ path }) => !outputs.includes(path))
  const skipped = [...collected.skipped, ...outputs.map((path) => ({ path, reason: "同名 .tex 的编译输出" }))]

  // Includes its final slash: with `稿/`, the file `稿/a.tex` gets the key `a.tex`. The file objects
  // keep their full paths.
  const prefix = dropsTopFolder ? sharedFolder(pathsOf(files)) : ""
  const foundFiles = new Map(files.map((file) => [file.path.slice(prefix.length), file]))
  // Taken before the search adds .bbl files, so these affect neither the searched folders nor the
  // layout check.
  const paths = [...foundFiles.keys()]
  const findCollected = createPathIndex(paths)
  /** `collectLatexSource` skips every .bbl. These are the ones that a document reads. */
  const bblPaths = new Set<string>()
  async function findOrAddBbl(path: string) {
    const collectedPath = findCollected(path)
    if (collectedPath !== undefined || !/\.bbl$/i.test(path)) return collectedPath
    // The path lacks the dropped folder, but on disk the folder is still there, so it is put back.
    const file = await insideFile(root, join(prefix, path))
    if (!file || (excludePrivate && privateSourcePath(relative(root, file.absolute)))) return undefined
    foundFiles.set(path, file)
    bblPaths.add(path)
    return path
  }
  // The paths must lose the same prefix as the keys of `foundFiles`, or references relative to a
  // document would not match.
  const documents = texts.map(({ path, text }) => ({ path: path.slice(prefix.length), text }))
  const { bbl: _, ...unmet } = await projectDependencies(documents, {
    find: findOrAddBbl,
    read: (path) => textAt(foundFiles, path),
    folders: foldersOf(paths)
  })

  // Must wait for the search, which fills `bblPaths`. A .bbl that several documents read is in the
  // set once.
  const bblFiles = await contentsOf(foundFiles, [...bblPaths])
  // Counts the different first parts of the paths. `稿/main.tex`, `图/a.png` and `码/b.py` give 3,
  // while files that share one folder give 1 and need no warning.
  const isScattered = new Set(paths.map((path) => path.split("/")[0])).size > 1
  const hasTopText = paths.some((path) => isDocument(path) && !path.includes("/"))
  // Spreading `false` adds nothing, so `layout` is absent unless the warning applies.
  return { files, bblFiles, ...unmet, skipped, ...(isScattered && !hasTopText && { layout: LAYOUT_WARNING }) }
}

const pathsOf = (files: readonly SourceFile[]) => files.map(({ path }) => path)

const textAt = async (found: Map<string, SourceFile>, path: string) => decodeAnyEncoding(await bytesAt(found, path))

/**
 * The results keep the order of `paths`, and one failed read fails them all.
 */
const contentsOf = (found: Map<string, SourceFile>, paths: readonly string[]) =>
  Promise.all(paths.map(async (path) => ({ path, bytes: await bytesAt(found, path) })))

/**
 * A missing entry means that a caller skipped the lookup, not that the user's file is missing.
 * Both callers are async, so the error reaches them as a rejection.
 */
function bytesAt(found: Map<string, SourceFile>, path: string) {
  const file = found.get(path)
  if (!file) throw new Error(`${path} was read before it was found`)
  return readFile(file.absolute)
}
