// Unpacks and packs the files of a project one by one, so that a project can be larger than the memory. zlib runs in
// threads of its own, so editors can save meanwhile.

import { openAsBlob } from "node:fs"
import { statfs } from "node:fs/promises"
import {
  BlobReader,
  type Entry,
  type FileEntry,
  Uint8ArrayReader,
  ZipReader,
  ZipWriter
} from "@zip.js/zip.js/lib/zip-core-native.js"
import { latexUploadJunk, sharedFolder } from "#common/latex/path.ts"
import { decodeZipNames } from "#common/latex/zip-names.ts"
import { messageText } from "#common/native/message-text.ts"
import { isSource } from "#desktop/cloud/import/latex/source/entry-point.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { createUniquePaths } from "#desktop/local/latex/archive/names.ts"
import type { NewFile } from "#desktop/local/latex/files/files.ts"

const MAX_FILES = 2000
/** Includes folders and junk files. */
const MAX_ENTRIES = 20_000
/** The database can't store a larger one. */
const MAX_FILE_BYTES = 900 * MEBIBYTE
/** The sources are read together, to find the main file. */
const MAX_SOURCE_BYTES = 200 * MEBIBYTE
/** Already compressed formats, which are stored as they are. */
const COMPRESSED = /\.(png|jpe?g|gif|webp|pdf|zip)$/i

/**
 * Lists the files of an archive without junk, and without a common top folder. Symbolic links are skipped, and returned
 * as `links`. Files whose names can't be kept are returned as `renamed`.
 */
export async function openArchive(path: string) {
  const entries = await namedEntries(await openAsBlob(path)).catch(throwHttpError)
  const uniquePath = createUniquePaths()
  const withoutLinks = entries.flatMap(({ entry, name }) =>
    entry.symlink ? [] : { entry, name, path: uniquePath(name, entry.directory) }
  )
  const fileEntries = withoutLinks.flatMap(({ entry, path }) => (entry.directory ? [] : [{ entry, path }]))
  if (fileEntries.length > MAX_FILES) throw tooManyFiles()
  const large = fileEntries.find(({ entry }) => entry.uncompressedSize > MAX_FILE_BYTES)
  if (large)
    throw new HttpError(
      "too_large",
      messageText("local.zipEntryLarge", { path: large.path, size: MAX_FILE_BYTES / MEBIBYTE })
    )
  const { bavail, bsize } = await statfs(path)
  if (sizeOf(fileEntries) > bavail * bsize) throw new HttpError("storage", messageText("local.zipNoRoom"))

  const top = sharedFolder(fileEntries.map(({ path }) => path))
  // A folder can be listed more than once.
  const files = [...new Map(withoutLinks.map((file) => [file.path, file])).values()].flatMap(({ entry, path }) =>
    path.startsWith(top) ? { path: path.slice(top.length), entry } : []
  )

  /** Unpacks each file only when it is its turn. */
  async function* read(isWanted: (path: string) => boolean): AsyncGenerator<NewFile> {
    for (const { path, entry } of files)
      if (isWanted(path))
        yield { path, ...(!entry.directory && { content: await inflate(entry).catch(throwHttpError) }) }
  }

  return {
    links: entries.filter(({ entry }) => entry.symlink).map(({ name }) => name),
    renamed: withoutLinks.flatMap(({ entry, name, path }) =>
      entry.directory || name === path ? [] : { from: name.slice(top.length), to: path.slice(top.length) }
    ),
    files: () => read(() => true),
    async sources() {
      if (sizeOf(files.filter(({ path }) => isSource(path))) > MAX_SOURCE_BYTES)
        throw new HttpError("too_large", messageText("local.zipSourceLarge", { size: MAX_SOURCE_BYTES / MEBIBYTE }))
      const sources: NewFile[] = []
      for await (const file of read(isSource)) sources.push(file)
      return sources
    }
  }
}

interface PackedFile {
  path: string
  modified: Date
  /** Called when it is the file's turn. Undefined for a folder. */
  read: (() => Uint8Array) | undefined
}

/** The stream fails if a file can't be read. */
export function packArchive(files: readonly PackedFile[]) {
  let fail: (reason: unknown) => void
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>({
    start: (controller) => void (fail = (reason) => controller.error(reason))
  })
  const writer = new ZipWriter(writable, { useWebWorkers: false })
  async function write() {
    for (const { path, read, modified } of files) {
      const options = { directory: !read, lastModDate: modified, ...(COMPRESSED.test(path) && { level: 0 }) }
      await writer.add(path, read && new Uint8ArrayReader(read()), options)
    }
    await writer.close()
  }
  write().catch((error: unknown) => fail(error))
  return readable
}

async function namedEntries(archive: Blob) {
  const reader = new ZipReader(new BlobReader(archive), { useWebWorkers: false })
  const entries: Entry[] = []
  for await (const entry of reader.getEntriesGenerator({ filenameValidation: "tolerant" }))
    if (entries.push(entry) > MAX_ENTRIES) throw tooManyFiles()
  const names = decodeZipNames(entries)
  return entries.flatMap((entry, index) => {
    const name = names[index] ?? ""
    // Some programs write "./" before each name, and also an entry "./".
    if (name === "./" || latexUploadJunk(name)) return []
    // Old Windows programs mark a folder only by a backslash at the end.
    if (name.endsWith("\\")) return []
    return [
      {
        entry,
        name: name
          .replaceAll("\\", "/")
          .replace(/^\.\/|\/$/g, "")
          .normalize("NFC")
      }
    ]
  })
}

/** Fails if an entry is larger than declared. So the limit on the declared sizes protects against ZIP bombs. */
async function inflate(entry: FileEntry) {
  if (entry.encrypted) throw new HttpError("invalid", messageText("cloud.zipLocked"))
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

const sizeOf = (files: readonly { entry: Entry }[]) => files.reduce((sum, { entry }) => sum + entry.uncompressedSize, 0)

/** The errors of the library don't say that the archive is the problem. */
function throwHttpError(error: unknown): never {
  if (error instanceof HttpError) throw error
  throw new HttpError(
    "invalid",
    messageText("local.zipBroken", { reason: error instanceof Error ? error.message : String(error) })
  )
}

const tooManyFiles = () => new HttpError("too_large", messageText("local.zipFiles", { count: MAX_FILES }))
