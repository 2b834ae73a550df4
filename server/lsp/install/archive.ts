// Unpacks the archives in which language servers are published; nothing in them may land outside the folder.

import { createReadStream, createWriteStream } from "node:fs"
import { mkdir, symlink } from "node:fs/promises"
import { dirname, join, resolve } from "node:path"
import { Readable } from "node:stream"
import { text } from "node:stream/consumers"
import { pipeline } from "node:stream/promises"
import { contains } from "#server/runtime/file/path.ts"

/** The kind of the archive is told by the name under which it is published. */
export async function unpack(archive: string, name: string, folder: string) {
  await mkdir(folder, { recursive: true })
  if (name.endsWith(".zip")) return extractZip(archive, folder)
  if (name.endsWith(".tar.gz")) return extractTar(createReadStream(archive), folder)
  if (!name.endsWith(".tar.xz")) throw new Error(`${name} is no archive of a known kind`)
  const { default: xz } = await import("xz-decompress")
  const packed = Readable.toWeb(createReadStream(archive)) as ReadableStream<Uint8Array>
  return extractTar(Readable.fromWeb(new xz.XzReadableStream(packed)), folder)
}

async function extractTar(source: Readable, cwd: string) {
  const { extract } = await import("tar")
  await pipeline(source, extract({ cwd, strict: true, preserveOwner: false }))
}

const fileType = 0o170000
const symbolicLink = 0o120000

/** The reader itself refuses names that are absolute or hold "..". */
async function extractZip(archive: string, folder: string) {
  const { openPromise } = await import("yauzl")
  const zip = await openPromise(archive)
  const links = new Map<string, string>()
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName.endsWith("/")) continue
    const path = join(folder, entry.fileName)
    const mode = entry.externalFileAttributes >>> 16
    await mkdir(dirname(path), { recursive: true })
    const content = await zip.openReadStreamPromise(entry)
    if ((mode & fileType) === symbolicLink) links.set(path, await text(content))
    else await pipeline(content, createWriteStream(path, { mode: (mode & 0o111) | 0o644 }))
  }
  // Links come last, so that nothing is written through one.
  for (const [path, target] of links) {
    if (!contains(folder, resolve(dirname(path), target))) throw new Error(`The link ${path} leads out of its archive`)
    await symlink(target, path)
  }
}
