// Opens an office file: a ZIP archive of XML parts that refer to each other through relationships.

import { posix } from "node:path"
import { children, parseXml, type XmlElement } from "#common/document/xml.ts"
import { type Budget, listZip, readZipEntries } from "#common/document/zip.ts"

export interface Relationship {
  id: string | undefined
  type: string
  target: string
  path: string
}

export interface Parts {
  /** The main part. */
  root: XmlElement
  /** Its relationships. */
  related: Relationship[]
  read: (path: string | undefined) => XmlElement | undefined
  /** Returns the relationships of the part at this path, or of the whole file if the path is empty. */
  relationships: (path: string) => Relationship[]
}

/** Takes the usual path of the main part, such as "word/document.xml". Some programs choose another one. */
export async function openParts(bytes: Uint8Array, budget: Budget, usualPath: string): Promise<Parts> {
  const files = (await listZip(bytes, budget)).filter(({ name }) => isXml(name))
  const contents = new Map([...(await readZipEntries(files, budget))].map(([name, data]) => [name.toLowerCase(), data]))

  function read(path: string | undefined) {
    const data = path === undefined ? undefined : contents.get(path.toLowerCase())
    return data && parseXml(data.toString())
  }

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

  const path = relationships("").find(({ type }) => type === "officeDocument")?.path ?? usualPath
  const root = read(path)
  if (root?.name !== posix.basename(usualPath, ".xml")) throw new Error(budget.damaged)
  return { root, related: relationships(path), read, relationships }
}

export const isXml = (name: string) => /\.(xml|rels)$/i.test(name)
