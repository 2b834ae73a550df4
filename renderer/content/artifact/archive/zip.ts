// Reads ZIP files without trusting the sizes that they state.

import {
  BlobReader,
  BlobWriter,
  type Entry,
  type FileEntry,
  Uint8ArrayReader,
  ZipReader,
  ZipWriter
} from "@zip.js/zip.js/lib/zip-core-native.js"
import { decodeZipNames } from "#common/latex/zip-names.ts"

const MAX_ENTRIES = 10_000
const MAX_ENTRY_BYTES = 8 * 1024 * 1024
const MAX_TOTAL_BYTES = 24 * 1024 * 1024

export type Archive = Awaited<ReturnType<typeof openArchive>>

/** Entries fail with "size" beyond a limit, and with "document" if they are missing or not valid XML. */
export async function openArchive(bytes: Uint8Array) {
  const entries = await archiveEntries(bytes)
  const names = decodeZipNames(entries)
  const byName = new Map(names.map((name, index) => [name, entries[index]]))
  let total = 0

  async function read(path: string) {
    const entry = byName.get(path)
    if (!entry || entry.directory) throw new Error("document")
    const content = await archiveBytes(entry, Math.min(MAX_ENTRY_BYTES, MAX_TOTAL_BYTES - total))
    total += content.size
    return content
  }

  async function readXML(path: string) {
    const xml = new DOMParser().parseFromString(await (await read(path)).text(), "application/xml")
    if (xml.querySelector("parsererror")) throw new Error("document")
    return xml
  }

  return { names, read, readXML }
}

/** Returns the entries in the archive's own order. Any file name is accepted, as nothing is written to disk. */
export async function archiveEntries(bytes: Uint8Array) {
  const reader = new ZipReader(new Uint8ArrayReader(bytes), { useWebWorkers: false })
  const entries: Entry[] = []
  for await (const entry of reader.getEntriesGenerator({ filenameValidation: "tolerant" })) {
    if (entries.push(entry) > MAX_ENTRIES) throw new Error("size")
  }
  return entries
}

/** Unpacks an entry, and stops at the first chunk beyond the limit. */
export async function archiveBytes(entry: FileEntry, limit: number) {
  if (entry.uncompressedSize > limit) throw new Error("size")
  const chunks: Uint8Array<ArrayBuffer>[] = []
  let size = 0
  const sink = new WritableStream<Uint8Array<ArrayBuffer>>({
    write(chunk) {
      size += chunk.length
      if (size > limit) throw new Error("size")
      chunks.push(chunk)
    }
  })
  await entry.getData(sink)
  return new Blob(chunks)
}

/** Packs without compression, as the archive only goes to a library in memory. */
export async function packArchive(parts: Iterable<[name: string, content: Blob]>) {
  const writer = new ZipWriter(new BlobWriter(), { level: 0, useWebWorkers: false })
  for (const [name, content] of parts) await writer.add(name, new BlobReader(content))
  return writer.close()
}

/** Joins a folder of the archive and a relative name. Throws "path" if the result lies outside the archive. */
export function zipPath(base: string, name: string) {
  if (/^([a-z]+:|[/\\])/i.test(name)) throw new Error("path")
  const segments: string[] = []
  for (const segment of `${base}/${name}`.split("/")) {
    if (segment === ".." && segments.pop() === undefined) throw new Error("path")
    if (!["", ".", ".."].includes(segment)) segments.push(segment)
  }
  return segments.join("/")
}
