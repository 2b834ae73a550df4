import { archiveBytes, archiveEntries, packArchive } from "#renderer/content/artifact/archive/zip.ts"

const MAX_UNPACKED_BYTES = 128 * 1024 * 1024

/** The office libraries unpack whatever they are given, so every part is unpacked within limits first. */
export async function unpackOfficeFile(bytes: Uint8Array, maxXMLBytes: number) {
  const parts = new Map<string, Blob>()
  let [room, roomForXML] = [MAX_UNPACKED_BYTES, maxXMLBytes]
  for (const entry of await archiveEntries(bytes)) {
    if (entry.directory) continue
    const isXML = /\.(xml|rels)$/i.test(entry.filename)
    const part = await archiveBytes(entry, isXML ? Math.min(room, roomForXML) : room)
    room -= part.size
    if (isXML) roomForXML -= part.size
    parts.set(entry.filename, part)
  }
  return parts
}

/** Returns the file with the matching parts rewritten, or the original bytes if nothing has changed. */
export async function rewriteParts(
  bytes: Uint8Array<ArrayBuffer>,
  parts: Map<string, Blob>,
  name: RegExp,
  rewrite: (xml: string) => string
) {
  let isSame = true
  for (const [path, part] of parts) {
    if (!name.test(path)) continue
    const xml = await part.text()
    const rewritten = rewrite(xml)
    if (rewritten === xml) continue
    parts.set(path, new Blob([rewritten]))
    isSame = false
  }
  return isSame ? bytes.buffer : (await packArchive(parts)).arrayBuffer()
}

/** Replaces elements that aren't nested in each other. One pattern for both tags would take hours on a hostile file. */
export function replaceElements(xml: string, name: string, replace: (inner: string) => string | undefined) {
  const startTags = [...xml.matchAll(new RegExp(`<${name}(?:\\s[^<>]*)?>`, "g"))]
  const endTag = `</${name}>`
  const sections = startTags.map(({ 0: startTag, index }, at) => {
    const nextStart = startTags[at + 1]?.index
    const following = xml.slice(index + startTag.length, nextStart)
    const length = following.indexOf(endTag)
    const replaced = length < 0 ? undefined : replace(following.slice(0, length))
    return replaced === undefined ? startTag + following : replaced + following.slice(length + endTag.length)
  })
  return xml.slice(0, startTags[0]?.index) + sections.join("")
}
