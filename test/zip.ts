import { buffer } from "node:stream/consumers"
import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js/lib/zip-core-native.js"
import type { ZipWriterConstructorOptions } from "@zip.js/zip.js/lib/zip-core-native.js"
import { fromBufferPromise } from "yauzl"

export async function zipOf(files: Record<string, string | Uint8Array>, options: ZipWriterConstructorOptions = {}) {
  const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false, ...options })
  for (const [name, content] of Object.entries(files))
    await writer.add(
      name,
      new Uint8ArrayReader(typeof content === "string" ? new TextEncoder().encode(content) : content)
    )
  return Buffer.from(await writer.close())
}

/** Reads the archive with another library than the one that has written it. */
export async function filesOf(archive: Buffer) {
  const opened = await fromBufferPromise(archive)
  const files: Record<string, Buffer> = {}
  for await (const entry of opened.eachEntry())
    files[entry.fileName] = await buffer(await opened.openReadStreamPromise(entry))
  return files
}

/** Changes the archive so that its first file claims to be ten bytes long. */
export function withFalseSize(archive: Buffer<ArrayBuffer>) {
  archive.writeUInt32LE(10, archive.indexOf("PK\x01\x02") + 24)
  return archive
}

/**
 * Builds a Word document, or a presentation if the main part has its prefix. The other parts are named after their
 * relationships: slide1.
 */
export function officeFileOf(main: string, parts: Record<string, string> = {}) {
  const [folder, name] = main.startsWith("<p:") ? ["ppt", "presentation2.xml"] : ["word", "document2.xml"]
  const relationships = (targets: Record<string, string>) =>
    `<Relationships>${Object.entries(targets)
      .map(([id, target]) => `<Relationship Id="${id}" Type="http://${id.replace(/\d+$/, "")}" Target="${target}"/>`)
      .join("")}</Relationships>`
  const files = Object.entries(parts)
  return zipOf({
    "_rels/.rels": relationships({ officeDocument: `${folder}/${name}` }),
    [`${folder}/${name}`]: main,
    [`${folder}/_rels/${name}.rels`]: relationships(Object.fromEntries(files.map(([id]) => [id, `${id}.xml`]))),
    ...Object.fromEntries(files.map(([id, xml]) => [`${folder}/${id}.xml`, xml]))
  })
}
