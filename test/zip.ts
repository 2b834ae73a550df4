import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js/lib/zip-core-native.js"
import type { ZipWriterConstructorOptions } from "@zip.js/zip.js/lib/zip-core-native.js"

export async function zipOf(files: Record<string, string | Uint8Array>, options: ZipWriterConstructorOptions = {}) {
  const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false, ...options })
  for (const [name, content] of Object.entries(files))
    await writer.add(
      name,
      new Uint8ArrayReader(typeof content === "string" ? new TextEncoder().encode(content) : content)
    )
  return Buffer.from(await writer.close())
}

/** The same archive, whose first file claims to hold ten bytes. */
export function understated(archive: Buffer<ArrayBuffer>) {
  archive.writeUInt32LE(10, archive.indexOf("PK\x01\x02") + 24)
  return archive
}
