// Reads the formats of characters in a .doc file.

import { viewOf } from "#common/old-office/view.ts"

/** The values by the codes of the properties. Of a value with any length, only the length is known. */
type Properties = ReadonlyMap<number, number>

export interface FormattedRange {
  /** Positions in the file. */
  start: number
  end: number
  properties: Properties
}

/** The length of positions, sizes and the numbers of pages. */
const NUMBER_BYTES = 4
/** Where the file tells the place and the size of the list of pages that contain the formats. */
const PAGE_LIST = 0x00fa
const PAGE_BYTES = 512
/** The same for the list of fonts. */
const FONT_LIST = 0x0112
/** The name of a font stands behind its weight and other numbers. */
const FONT_NAME_AT = 39
/** The upper three bits of a property's code tell the length of its value. Those of kind 6 begin with their length. */
const VALUE_BYTES = [1, 1, 2, 4, 2, 2, 0, 3]
const CODE_BYTES = 2

export function formattedRanges(file: Uint8Array, table: Uint8Array) {
  const at = viewOf(file).getUint32(PAGE_LIST, true)
  const size = viewOf(file).getUint32(PAGE_LIST + NUMBER_BYTES, true)
  const list = viewOf(table.subarray(at, at + size))
  // A position for each page and one more, followed by the number of each page.
  const count = Math.max(0, Math.floor((size / NUMBER_BYTES - 1) / 2))
  const positionsEnd = (count + 1) * NUMBER_BYTES
  const pages = Array.from({ length: count }, (_, index) => list.getUint32(positionsEnd + index * NUMBER_BYTES, true))
  return pages.flatMap((page) => rangesOfPage(file.subarray(page * PAGE_BYTES, (page + 1) * PAGE_BYTES)))
}

export function fontNames(file: Uint8Array, table: Uint8Array) {
  const at = viewOf(file).getUint32(FONT_LIST, true)
  const list = table.subarray(at, at + viewOf(file).getUint32(FONT_LIST + NUMBER_BYTES, true))
  const names: string[] = []
  // The list begins with two numbers of two bytes, and each font with its length.
  for (let start = 4; start < list.length; start += 1 + list[start]!) {
    const font = list.subarray(start + 1, start + 1 + list[start]!)
    names.push(new TextDecoder("utf-16le").decode(font.subarray(FONT_NAME_AT)).split("\0")[0]!)
  }
  return names
}

/** A page begins with positions and the places of the properties between them. Its last byte counts the ranges. */
function rangesOfPage(page: Uint8Array) {
  const view = viewOf(page)
  const count = view.getUint8(PAGE_BYTES - 1)
  const positionsEnd = (count + 1) * NUMBER_BYTES
  return Array.from({ length: count }, (_, index): FormattedRange => {
    // Places are even, and only half of each is written. The properties begin with their length.
    const place = view.getUint8(positionsEnd + index) * 2
    const start = place + 1
    return {
      start: view.getUint32(index * NUMBER_BYTES, true),
      end: view.getUint32((index + 1) * NUMBER_BYTES, true),
      properties: place === 0 ? new Map() : propertiesIn(page.subarray(start, start + page[place]!))
    }
  })
}

function propertiesIn(bytes: Uint8Array): Properties {
  const properties = new Map<number, number>()
  const view = viewOf(bytes)
  for (let at = 0; at + CODE_BYTES < bytes.length;) {
    const code = view.getUint16(at, true)
    const fixedLength = VALUE_BYTES[code >> 13]
    const start = at + CODE_BYTES
    const end = start + (fixedLength || 1)
    const value = bytes.subarray(start, end).reduceRight((number, byte) => number * 256 + byte, 0)
    properties.set(code, value)
    at = fixedLength ? end : end + value
  }
  return properties
}

/** A value is 1, or tells in its highest bit that it depends on the style, where these properties are usually off. */
export const isOn = (properties: Properties, code: number) => ((properties.get(code) ?? 0) & 1) === 1
