// Reads untrusted ZIP files, and limits their unzipped size.

import { crc32, createInflateRaw } from "node:zlib"
import {
  BlobReader,
  type FileEntry,
  Uint8ArrayReader,
  Uint8ArrayWriter,
  ZipReader
} from "@zip.js/zip.js/lib/zip-core-native.js"
import { decodeZipNames } from "#common/latex/zip-names.ts"

interface ZipFile {
  name: string
  entry: FileEntry
}

export interface Budget {
  limit: number
  /** The error message if the files are larger than the limit. */
  tooLarge: string
  /** The error message if the archive can't be read. */
  damaged: string
}

const STORED = 0
/** With the default of 16 KiB, a large file would take thousands of turns of the event loop. */
const CHUNK_BYTES = 1024 * 1024

/** Lists the files, without folders. Throws before unzipping anything if the declared sizes exceed the limit. */
export async function listZip(archive: Uint8Array | BlobReader, { limit, tooLarge, damaged }: Budget) {
  const source = archive instanceof BlobReader ? archive : new Uint8ArrayReader(archive)
  const reader = new ZipReader(source, { useWebWorkers: false })
  const entries = await reader.getEntries({ filenameValidation: "tolerant" }).catch((cause: unknown) => {
    throw new Error(damaged, { cause })
  })
  const names = decodeZipNames(entries)
  const files = entries.flatMap((entry, index): ZipFile[] => {
    // Old Windows programs separate folders by backslashes, and mark a folder only by a trailing one.
    const name = (names[index] ?? "").replaceAll("\\", "/").replace(/^\.\//, "")
    return entry.directory || name.endsWith("/") ? [] : [{ name, entry }]
  })
  if (files.reduce((sum, { entry }) => sum + entry.uncompressedSize, 0) > limit) throw new Error(tooLarge)
  return files
}

/** Returns the unzipped contents by file name. */
export async function readZipEntries(files: readonly ZipFile[], budget: Budget) {
  const contents = new Map<string, Buffer<ArrayBuffer>>()
  await unzipCounted(files, budget, (name, data) => contents.set(name, data))
  return contents
}

/** Returns the actual unzipped sizes by file name. */
export async function zipEntrySizes(files: readonly ZipFile[], budget: Budget) {
  const sizes = new Map<string, number>()
  await unzipCounted(files, budget, (name, _, size) => sizes.set(name, size), false)
  return sizes
}

/** Counts the bytes while unzipping, because the declared sizes may be wrong. */
async function unzipCounted(
  files: readonly ZipFile[],
  { limit, tooLarge, damaged }: Budget,
  onFile: (name: string, data: Buffer<ArrayBuffer>, size: number) => void,
  keepsData = true
) {
  let total = 0
  for (const { name, entry } of files) {
    const chunks: Uint8Array[] = []
    let [size, checksum] = [0, 0]
    for await (const chunk of inflate(entry, damaged)) {
      size += chunk.length
      if (total + size > limit) throw new Error(tooLarge)
      checksum = crc32(chunk, checksum)
      if (keepsData) chunks.push(chunk)
    }
    if (checksum !== entry.crc32) throw new Error(damaged)
    total += size
    onFile(name, Buffer.concat(chunks), size)
  }
}

async function* inflate(entry: FileEntry, damaged: string): AsyncGenerator<Uint8Array> {
  try {
    const packed = await entry.getData(new Uint8ArrayWriter(), { passThrough: true })
    yield* entry.compressionMethod === STORED ? [packed] : createInflateRaw({ chunkSize: CHUNK_BYTES }).end(packed)
  } catch (cause) {
    throw new Error(damaged, { cause })
  }
}
