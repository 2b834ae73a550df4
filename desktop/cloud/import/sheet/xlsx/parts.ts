// Opens an .xlsx file: a ZIP archive of XML parts that refer to each other through relationships.

import { posix } from "node:path"
import { children, parseXml } from "#common/document/xml.ts"
import { listZip, readZipEntries, zipEntrySizes } from "#common/document/zip.ts"
import { messageText } from "#common/native/message-text.ts"
import { sheetUnzipBytes } from "#desktop/cloud/import/limits.ts"

export const DAMAGED = messageText("cloud.sheetDamaged")

const BUDGET = {
  limit: sheetUnzipBytes,
  tooLarge: messageText("cloud.sheetUnpacked"),
  damaged: DAMAGED
}

/** Returns the total unzipped size of the XML parts, without keeping them in memory. */
export async function sheetXMLBytes(bytes: Uint8Array) {
  const sizes = await zipEntrySizes(await listZip(bytes, BUDGET), BUDGET)
  return [...sizes].reduce((sum, [name, size]) => sum + (isXml(name) ? size : 0), 0)
}

export async function openParts(bytes: Uint8Array) {
  const files = (await listZip(bytes, BUDGET)).filter(({ name }) => isXml(name))
  const contents = new Map([...(await readZipEntries(files, BUDGET))].map(([name, data]) => [name.toLowerCase(), data]))

  function read(path: string | undefined) {
    const data = path === undefined ? undefined : contents.get(path.toLowerCase())
    return data && parseXml(data.toString())
  }

  /** Returns the relationships of the part at this path, or of the whole file if the path is empty. */
  function relationships(path: string) {
    const folder = posix.dirname(path)
    const list = read(posix.join(folder, "_rels", `${posix.basename(path)}.rels`))
    return children(list, "Relationship").map(({ attributes: { Id: id, Type = "", Target: target = "" } }) => ({
      id,
      type: posix.basename(Type),
      target,
      path: target.startsWith("/") ? target.slice(1) : posix.join(folder, target)
    }))
  }

  return { read, relationships }
}

const isXml = (name: string) => /\.(xml|rels)$/i.test(name)
