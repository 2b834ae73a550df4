// Builds minimal files in the Office formats from before 2007. Pages import this too, so it must not need Node.

import { utils as containers, write } from "cfb"

/**
 * Lines end in "\r", cells of a table in "\x07". `formats` has the code and the value of a property for some passages of
 * the text.
 */
export function docOf({
  body,
  comments = "",
  isLocked = false,
  formats = {}
}: {
  body: string
  comments?: string
  isLocked?: boolean
  formats?: Record<string, readonly number[]>
}) {
  const start = 1024
  const text = utf16(body + comments)
  const formatPage = Math.ceil((start + text.length) / 512)
  const file = new Uint8Array((formatPage + 1) * 512)
  const view = new DataView(file.buffer)
  view.setUint16(0, 0xa5ec, true)
  view.setUint16(10, isLocked ? 0x100 : 0, true)
  view.setUint32(0x4c, body.length, true)
  view.setUint32(0x5c, comments.length, true)
  file.set(text, start)
  // The piece table has a single piece for all of the text.
  const pieces = joined([2], u32(16, 0, body.length + comments.length), [0, 0], u32(start), [0, 0])
  view.setUint32(0xfa, pieces.length, true)
  view.setUint32(0xfe, 12, true)
  file.set(formatsOf(body, start, formats), formatPage * 512)
  return containerOf({ WordDocument: file, "0Table": joined(pieces, u32(start, start + text.length, formatPage)) })
}

/** The positions of the passages and of those between them, where the properties of each are, and at the end their number. */
function formatsOf(body: string, start: number, formats: Record<string, readonly number[]>) {
  const page = new Uint8Array(512)
  const passages = Object.entries(formats)
  const ends = passages.flatMap(([text]) => [body.indexOf(text), body.indexOf(text) + text.length])
  page.set(u32(start, ...ends.map((end) => start + end * 2)))
  const places = (ends.length + 1) * 4
  for (const [index, [, property]] of passages.entries()) {
    const place = 400 + index * 8
    page[places + index * 2 + 1] = place / 2
    page.set([property.length, ...property], place)
  }
  page[511] = ends.length
  return page
}

/**
 * Each slide is a list of texts, the first being the title. A number stands for a text of the first slide's outline. The
 * last slide is edited in a second save.
 */
export function pptOf(slides: readonly (readonly (string | number)[])[], outline: readonly string[] = []) {
  const textRecords = (text: string, kind: number) =>
    joined(record(0x0f9f, u32(kind)), ...(text ? [record(0x0fa0, utf16(text))] : []))
  const texts = (slide: readonly (string | number)[]) =>
    slide.map((text, index) =>
      typeof text === "number" ? record(0x0f9e, u32(text)) : textRecords(text, index === 0 ? 0 : 1)
    )
  const slide = (shown: readonly (string | number)[]) => record(0x03ee, record(0x040c, ...texts(shown), PARENT), PARENT)
  const places = slides.map((_, index) => record(0x03f3, u32(index + 2, 0, 0, 0, 0)))
  places.splice(1, 0, ...outline.map((text, index) => textRecords(text, index === 0 ? 0 : 1)))
  const document = record(0x03e8, record(0x0ff0, ...places, PARENT), PARENT)

  let file: Uint8Array = new Uint8Array()
  function append(part: Uint8Array) {
    const at = file.length
    file = joined(file, part)
    return at
  }
  const save = (first: number, offsets: readonly number[], before: number) => {
    const directory = append(record(0x1772, u32(first | (offsets.length << 20), ...offsets)))
    return append(record(0x0ff5, u32(0, 0, before, directory, 1, 0, 0)))
  }
  // No edit may be at offset 0, as 0 means that there is no earlier one.
  const drafts = [document, ...slides.map((_, index) => slide([`草稿 ${index}`]))].map(append)
  const finished = slides.slice(0, -1).map((shown) => append(slide(shown)))
  const saved = save(1, [drafts[0]!, ...finished, drafts.at(-1)!], 0)
  const edited = save(slides.length + 1, [append(slide(slides.at(-1)!))], saved)
  return containerOf({ "Current User": record(0x0ff6, u32(20, 0xe391c05f, edited)), "PowerPoint Document": file })
}

export function containerOf(streams: Record<string, Uint8Array>) {
  const container = containers.cfb_new()
  for (const [name, content] of Object.entries(streams)) containers.cfb_add(container, `/${name}`, content)
  return Uint8Array.from(write(container, { type: "array" }) as Iterable<number>)
}

const PARENT = "parent"

/** A record with its type and length. The content of a parent record is further records. */
function record(type: number, ...content: (Uint8Array | typeof PARENT)[]) {
  const parts = content.filter((part) => part !== PARENT)
  const body = joined(...parts)
  const header = new DataView(new ArrayBuffer(8))
  header.setUint16(0, parts.length < content.length ? 0xf : 0, true)
  header.setUint16(2, type, true)
  header.setUint32(4, body.length, true)
  return joined(new Uint8Array(header.buffer), body)
}

const u32 = (...values: number[]) => new Uint8Array(Uint32Array.from(values).buffer)
const utf16 = (text: string) => new Uint8Array(Uint16Array.from(text, (character) => character.charCodeAt(0)).buffer)
const joined = (...parts: (Uint8Array | number[])[]) => Uint8Array.from(parts.flatMap((part) => [...part]))
