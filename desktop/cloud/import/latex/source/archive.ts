// Reads the LaTeX source in a chosen ZIP file, and builds the archive for a new project.

import { createWriteStream, openAsBlob } from "node:fs"
import { readFile, stat } from "node:fs/promises"
import { Writable } from "node:stream"
import { crc32 } from "node:zlib"
import { BlobReader, configure, Uint8ArrayReader, ZipWriter } from "@zip.js/zip.js/lib/zip-core-native.js"
import { listZip, readZipEntries } from "#common/document/zip.ts"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { createPathIndex, isDocument, latexUploadJunk, sharedFolder, storablePath } from "#common/latex/path.ts"
import { messageText } from "#common/native/message-text.ts"
import type { Report } from "#desktop/cloud/import/context.ts"
import { foldersOf, projectDependencies, textual } from "#desktop/cloud/import/latex/source/dependencies.ts"
import type { PreparedSource, SourceFile, SourceRequest } from "#desktop/cloud/import/latex/source/source.ts"
import { entryLimit, textBytes } from "#desktop/cloud/import/limits.ts"

const BUDGET = {
  limit: textBytes,
  tooLarge: messageText("cloud.zipUnpacked"),
  damaged: messageText("cloud.zipDamaged")
}
const STORED = 0
/** These formats are compressed already, and make up most of a thesis. */
const COMPRESSED = /\.(png|jpe?g|gif|webp|zip)$/i

// With the default of 64 KiB, a large file would take thousands of turns of the event loop.
configure({ chunkSize: 1024 * 1024 })

/** Prepares a chosen archive. Only its text files are unzipped. */
export async function prepareZip({
  source,
  totalBytes
}: Pick<SourceRequest, "source" | "totalBytes">): Promise<PreparedSource> {
  const zip = new BlobReader(await openAsBlob(source))
  const entries = (await listZip(zip, { ...BUDGET, limit: totalBytes })).filter(({ name }) => !latexUploadJunk(name))
  if (entries.length > entryLimit) throw new Error(messageText("cloud.zipFiles", { count: entryLimit }))
  if (entries.some(({ entry }) => entry.encrypted)) throw new Error(messageText("cloud.zipLocked"))
  const checkedEntries = entries.map(({ name, entry }) => ({ name: checkedPath(name), entry }))
  const regularFiles = checkedEntries.filter(({ entry }) => !entry.symlink)
  const prefix = sharedFolder(regularFiles.map(({ name }) => name))
  const files = regularFiles.map(({ name, entry }) => ({ name: name.slice(prefix.length), entry }))

  const textFiles = files.filter(({ name }) => textual(name) || /\.bbl$/i.test(name))
  const contents = await readZipEntries(textFiles, BUDGET)
  const read = (path: string) => decodeAnyEncoding(contents.get(path) ?? Buffer.of())
  const documents = [...contents.keys()].filter(isDocument).map((path) => ({ path, text: read(path) }))
  if (documents.length === 0) throw new Error(messageText("cloud.zipNoTex"))

  const paths = files.map(({ name }) => name)
  const { bbl, ...unmet } = await projectDependencies(documents, {
    find: createPathIndex(paths),
    read,
    folders: foldersOf(paths)
  })
  const bblFiles = [...contents].flatMap(([path, bytes]) => (bbl.includes(path) ? { path, bytes } : []))
  const skipped = checkedEntries.flatMap(({ name, entry }) =>
    entry.symlink ? { path: name, reason: "不跟随符号链接" } : []
  )
  return { files: [], bblFiles, zip: source, ...unmet, skipped }
}

interface ArchiveRequest {
  files: readonly SourceFile[]
  target: string
  zipBytes: number
  /** Compressing takes longer than all the rest, and is only worth it for an upload. */
  isCompressed: boolean
}

/** Writes the archive to `target`, because it can be larger than the memory. */
export async function zipLatexSource({ files, target, zipBytes, isCompressed }: ArchiveRequest, report: Report) {
  const writer = new ZipWriter(Writable.toWeb(createWriteStream(target)), { useWebWorkers: false })
  const total = files.reduce((sum, { size }) => sum + size, 0)
  let written = 0
  for (const file of files) {
    await (isCompressed && !COMPRESSED.test(file.path)
      ? writer.add(file.path, new BlobReader(await openAsBlob(file.absolute)))
      : store(writer, file))
    written += file.size
    report(written / total)
  }
  await writer.close()
  if ((await stat(target)).size > zipBytes) throw new Error(messageText("cloud.packedLarge"))
}

/** Adds a file as it is. Given its checksum, the library doesn't pass it on in small pieces. */
async function store(writer: ZipWriter<unknown>, { path, absolute }: SourceFile) {
  const bytes = await readFile(absolute)
  await writer.add(path, new Uint8ArrayReader(bytes), {
    passThrough: true,
    compressionMethod: STORED,
    uncompressedSize: bytes.length,
    crc32: crc32(bytes)
  })
}

function checkedPath(name: string) {
  const path = storablePath(name)
  if (!path) throw new Error(messageText("cloud.zipPath", { name }))
  return path
}
