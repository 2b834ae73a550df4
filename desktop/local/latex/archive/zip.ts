// Unpacks and packs the files of a project. zlib runs in threads of its own, so editors can save meanwhile.

import {
  type Entry,
  type FileEntry,
  Uint8ArrayReader,
  Uint8ArrayWriter,
  ZipReader,
  ZipWriter
} from "@zip.js/zip.js/lib/zip-core-native.js"
import { latexUploadJunk, sharedFolder } from "#common/latex/path.ts"
import { zipNames } from "#common/latex/zip-names.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import type { NewFile } from "#desktop/local/latex/files/files.ts"
import { existingPath } from "#desktop/local/latex/files/paths.ts"

const MAX_FILES = 2000
/** Includes folders and junk files. */
const MAX_ENTRIES = 20_000
const MAX_INFLATED_BYTES = 200 * MEBIBYTE
/** Already compressed formats, which are stored as they are. */
const COMPRESSED = /\.(png|jpe?g|gif|webp|pdf|zip)$/i

/**
 * Returns the files of an archive without junk, and without a common top folder. Symbolic links are skipped, and
 * returned as `links`.
 */
export async function unpack(archive: Uint8Array) {
  try {
    const entries = await namedEntries(archive)
    const withoutLinks = entries.filter(({ entry }) => !entry.symlink)
    const fileEntries = withoutLinks.flatMap(({ entry, path }) => (entry.directory ? [] : [{ entry, path }]))
    if (fileEntries.length > MAX_FILES) throw tooManyFiles()
    if (fileEntries.reduce((sum, { entry }) => sum + entry.uncompressedSize, 0) > MAX_INFLATED_BYTES)
      throw new HttpError("too_large", `ZIP 解压后超过 ${MAX_INFLATED_BYTES / MEBIBYTE} MB`)

    const top = sharedFolder(fileEntries.map(({ path }) => path))
    const files: NewFile[] = []
    for (const { entry, path } of withoutLinks) {
      if (!path.startsWith(top)) continue
      files.push({ path: path.slice(top.length), ...(!entry.directory && { content: await inflate(entry) }) })
    }
    return { files, links: entries.filter(({ entry }) => entry.symlink).map(({ path }) => path) }
  } catch (error) {
    if (error instanceof HttpError) throw error
    throw new HttpError(
      "invalid",
      `ZIP 文件已损坏或无法读取（${error instanceof Error ? error.message : String(error)}）`
    )
  }
}

export async function pack(files: readonly (NewFile & { modified: Date })[]) {
  const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false })
  for (const { path, content, modified } of files) {
    const options = { directory: !content, lastModDate: modified, ...(COMPRESSED.test(path) && { level: 0 }) }
    await writer.add(path, content && new Uint8ArrayReader(content), options)
  }
  return writer.close()
}

async function namedEntries(archive: Uint8Array) {
  const reader = new ZipReader(new Uint8ArrayReader(archive), { useWebWorkers: false })
  const entries: Entry[] = []
  for await (const entry of reader.getEntriesGenerator({ filenameValidation: "tolerant" }))
    if (entries.push(entry) > MAX_ENTRIES) throw tooManyFiles()
  const names = zipNames(entries)
  return entries.flatMap((entry, index) => {
    const name = names[index] ?? ""
    // Some programs write "./" before each name, and also an entry "./".
    if (name === "./" || latexUploadJunk(name)) return []
    // Old Windows programs mark a folder only by a backslash at the end.
    if (name.endsWith("\\")) return []
    return [{ entry, path: existingPath(name.replace(/^\.\/|\/$/g, "")) }]
  })
}

/** Fails if an entry is larger than declared. So the limit on the declared sizes protects against ZIP bombs. */
async function inflate(entry: FileEntry) {
  if (entry.encrypted) throw new HttpError("invalid", "ZIP 已加密，请解压后再导入")
  const content = new Uint8Array(entry.uncompressedSize)
  let size = 0
  const sink = new WritableStream<Uint8Array>({
    write(chunk) {
      if (size + chunk.length > content.length) throw new Error("Larger than declared")
      content.set(chunk, size)
      size += chunk.length
    }
  })
  await entry.getData(sink, { checkCrc32: true })
  return content.subarray(0, size)
}

const tooManyFiles = () => new HttpError("too_large", `ZIP 内超过 ${MAX_FILES} 个文件`)
