// Reads the text of a .ppt file. It consists of nested records. Each save may append new versions of some of them, and
// a directory maps record numbers to positions.

import { openOleContainer, withOfficeErrors } from "#common/old-office/container.ts"
import { viewOf } from "#common/old-office/view.ts"

/** The texts are in the order of the slide's shapes. */
interface OldSlide {
  title: string
  texts: string[]
}

interface Record {
  type: number
  instance: number
  /** Whether it contains other records. */
  isParent: boolean
  start: number
  end: number
}

const TYPES = {
  slideList: 0x0ff0,
  slidePlace: 0x03f3,
  textKind: 0x0f9f,
  outlineText: 0x0f9e,
  characters: 0x0fa0,
  bytes: 0x0fa8
}
const ENCRYPTED = 0xf3d1c4df
const TITLE_KINDS = new Set([0, 6])
/** Where the parts of a record's header are. */
const HEADER = { kind: 0, type: 2, length: 4 }
const HEADER_BYTES = 8
/** The same in the records about the last user and about each save, counted with their headers. */
const USER = { encryption: 12, newestEdit: 16 }
const EDIT = { previous: 16, directory: 20, document: 24 }

interface Text {
  isTitle: boolean
  text: string
}

export function readOldSlides(bytes: Uint8Array): OldSlide[] {
  const { stream } = openOleContainer(bytes)
  const currentUser = stream("Current User")
  const content = stream("PowerPoint Document")
  if (!currentUser || !content) throw new Error("legacy")
  return withOfficeErrors(() => slidesIn(viewOf(content), viewOf(currentUser)))
}

function slidesIn(file: DataView, user: DataView) {
  if (user.getUint32(USER.encryption, true) === ENCRYPTED) throw new Error("password")
  const { positions, document } = directoryOf(file, user.getUint32(USER.newestEdit, true))
  const recordAt = (number: number) => recordFrom(file, positions.get(number) ?? Infinity)

  const slides: OldSlide[] = []
  // The other two lists contain the layouts and the speaker's notes.
  const list = childrenOf(file, recordAt(document)).find(({ type, instance }) => type === TYPES.slideList && !instance)
  const entries = list ? childrenOf(file, list) : []
  for (const [index, entry] of entries.entries()) {
    if (entry.type !== TYPES.slidePlace) continue
    const next = entries.findIndex(({ type }, at) => at > index && type === TYPES.slidePlace)
    const outline = textsOf(file, entries.slice(index + 1, next < 0 ? undefined : next), [])
    const texts = textsOf(file, [recordAt(file.getUint32(entry.start, true))], outline).filter(({ text }) => text)
    const title = texts.find(({ isTitle }) => isTitle)
    slides.push({ title: title?.text ?? "", texts: texts.filter((each) => each !== title).map(({ text }) => text) })
  }
  return slides
}

/** Returns the position of the latest version of each record, and the number of the document's record. */
function directoryOf(file: DataView, newestEdit: number) {
  const positions = new Map<number, number>()
  const edits = new Set<number>()
  for (let edit = newestEdit; edit !== 0 && !edits.has(edit); edit = file.getUint32(edit + EDIT.previous, true)) {
    edits.add(edit)
    const { start, end } = recordFrom(file, file.getUint32(edit + EDIT.directory, true))
    for (let at = start; at < end;) {
      // The first record number in the lower 20 bits, and the count of positions that follow in the upper 12.
      const run = file.getUint32(at, true)
      at += 4
      for (let number = run & 0xfffff, last = number + (run >>> 20); number < last; number++, at += 4)
        if (!positions.has(number)) positions.set(number, file.getUint32(at, true))
    }
  }
  return { positions, document: file.getUint32(newestEdit + EDIT.document, true) }
}

/** A placeholder refers to a text of the outline by its number, instead of containing a text. */
function textsOf(file: DataView, records: readonly Record[], outline: readonly Text[]): Text[] {
  const texts: Text[] = []
  let current: Text | undefined
  for (const record of records) {
    const { type, start, end } = record
    if (type === TYPES.textKind) {
      // The characters follow. An empty text has none, but counts in the outline.
      current = { isTitle: TITLE_KINDS.has(file.getUint32(start, true)), text: "" }
      texts.push(current)
    } else if (type === TYPES.outlineText) texts.push(...[outline[file.getUint32(start, true)] ?? []].flat())
    else if (current && (type === TYPES.characters || type === TYPES.bytes)) {
      const encoding = type === TYPES.characters ? "utf-16le" : "latin1"
      const text = new TextDecoder(encoding).decode(new Uint8Array(file.buffer, file.byteOffset + start, end - start))
      current.text = text.replace(/[\r\v]/g, "\n").trim()
    } else if (record.isParent) texts.push(...textsOf(file, childrenOf(file, record), outline))
  }
  return texts
}

function childrenOf(file: DataView, { start, end }: Record) {
  const children: Record[] = []
  for (let at = start; at + HEADER_BYTES <= end; at = children.at(-1)!.end) children.push(recordFrom(file, at))
  return children
}

function recordFrom(file: DataView, at: number): Record {
  const start = at + HEADER_BYTES
  const end = start + file.getUint32(at + HEADER.length, true)
  if (end > file.byteLength) throw new Error("A record ends beyond the file")
  const kind = file.getUint16(at + HEADER.kind, true)
  const isParent = (kind & 0xf) === 0xf
  return { type: file.getUint16(at + HEADER.type, true), instance: kind >> 4, isParent, start, end }
}
