// Reads a stranger's ZIP file within a budget of bytes.

import { crc32, createInflateRaw } from "node:zlib"
import { type FileEntry, Uint8ArrayReader, Uint8ArrayWriter, ZipReader } from "@zip.js/zip.js/lib/zip-core-native.js"
import { zipNames } from "#common/latex/zip-names.ts"

interface ZipFile {
  name: string
  entry: FileEntry
}

export interface Budget {
  limit: number
  /** For more bytes than the limit. */
  tooLarge: string
  /** For what can't be read. */
  damaged: string
}

const STORED = 0
/** The default of 16 KiB takes as many turns of the event loop as a large file has chunks. */
const CHUNK_BYTES = 1024 * 1024

/** Without folders. Fails before anything is inflated if the declared sizes pass the budget. */
export async function listZip(bytes: Uint8Array, { limit, tooLarge, damaged }: Budget) {
  const reader = new ZipReader(new Uint8ArrayReader(bytes), { useWebWorkers: false })
  const entries = await reader.getEntries({ filenameValidation: "tolerant" }).catch((cause: unknown) => {
    throw new Error(damaged, { cause })
  })
  const names = zipNames(entries)
  const files = entries.flatMap((entry, index): ZipFile[] => {
    // Old packers of Windows separate by backslashes, and mark a folder only by a final one.
    const name = (names[index] ?? "").replaceAll("\\", "/").replace(/^\.\//, "")
    return entry.directory || name.endsWith("/") ? [] : [{ name, entry }]
  })
  if (files.reduce((sum, { entry }) => sum + entry.uncompressedSize, 0) > limit) throw new Error(tooLarge)
  return files
}

/** The bytes of these files, by name. */
export async function readZipEntries(files: readonly ZipFile[], budget: Budget) {
  const contents = new Map<string, Buffer<ArrayBuffer>>()
  await unzipCounted(files, budget, (name, data) => contents.set(name, data))
  return contents
}

/** What these files really inflate to, by name. */
export async function zipEntrySizes(files: readonly ZipFile[], budget: Budget) {
  const sizes = new Map<string, number>()
  await unzipCounted(files, budget, (name, _, size) => sizes.set(name, size), false)
  return sizes
}

/** Counts the bytes as they are inflated, whatever the archive declares. */
async function unzipCounted(
  files: readonly ZipFile[],
  { limit, tooLarge, damaged }: Budget,
  done: (name: string, data: Buffer<ArrayBuffer>, size: number) => void,
  keep = true
) {
  let total = 0
  for (const { name, entry } of files) {
    const chunks: Uint8Array[] = []
    let [size, checksum] = [0, 0]
    for await (const chunk of inflate(entry, damaged)) {
      size += chunk.length
      if (total + size > limit) throw new Error(tooLarge)
      checksum = crc32(chunk, checksum)
      if (keep) chunks.push(chunk)
    }
    if (checksum !== entry.crc32) throw new Error(damaged)
    total += size
    done(name, Buffer.concat(chunks), size)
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
