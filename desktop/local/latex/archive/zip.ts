// Unpacks and packs the files of a project one by one, so that a project can be larger than the memory. zlib runs in
// threads of its own, so editors can save meanwhile.

import { openAsBlob } from "node:fs"
import { type FileHandle, open, statfs } from "node:fs/promises"
import { promisify } from "node:util"
import { crc32, inflateRaw } from "node:zlib"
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
const STORED = 0
/** The fixed part of the header before each file, and where it tells the lengths of the other parts. */
const [HEADER_BYTES, NAME_LENGTH_AT, EXTRA_LENGTH_AT] = [30, 26, 28]
/** The smallest size that zlib accepts for its buffer. */
const MIN_CHUNK_BYTES = 64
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
    await using archive = await open(path)
    for (const { path, entry } of files)
      if (isWanted(path))
        yield { path, ...(!entry.directory && { content: await unpack(archive, entry).catch(throwHttpError) }) }
  }

  return {
    links: entries.filter(({ entry }) => entry.symlink).map(({ name }) => name),
    renamed: withoutLinks.flatMap(({ entry, name, path }) =>
      entry.directory || name === path ? [] : { from: name.slice(top.length), to: path.slice(top.length) }
    ),
    files: () => read(() => true),
    /** The total size of the files. */
    size: sizeOf(files),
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

/**
 * Fails if an entry is larger than declared. So the limit on the declared sizes protects against ZIP bombs. The library
 * would pass each file on in small pieces, which takes five times as long.
 */
async function unpack(archive: FileHandle, entry: FileEntry) {
  const { offset, compressedSize, uncompressedSize: size } = entry
  if (entry.encrypted) throw new HttpError("invalid", messageText("cloud.zipLocked"))
  const header = await readAt(archive, offset, HEADER_BYTES)
  const begin = offset + HEADER_BYTES + header.readUInt16LE(NAME_LENGTH_AT) + header.readUInt16LE(EXTRA_LENGTH_AT)
  const packed = await readAt(archive, begin, compressedSize)
  const content =
    entry.compressionMethod === STORED || size === 0 ? packed.subarray(0, size) : await inflate(packed, size)
  if (content.length !== size || crc32(content) !== entry.crc32) throw new Error(`${entry.filename} is damaged`)
  return content
}

const inflate = (packed: Uint8Array, size: number) =>
  // With one byte more than needed, zlib doesn't ask for a second buffer.
  promisify(inflateRaw)(packed, { maxOutputLength: size, chunkSize: Math.max(size + 1, MIN_CHUNK_BYTES) })

async function readAt(file: FileHandle, position: number, length: number) {
  const bytes = Buffer.allocUnsafeSlow(length)
  const { bytesRead } = await file.read(bytes, 0, length, position)
  return bytes.subarray(0, bytesRead)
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
