// Lets the package for spreadsheets tell which cells are crossed out. Of a cell's style it returns only the fill, so this
// replaces the fills of an opened file: those of crossed-out cells are solid, the others empty.

import type { CellObject } from "@e965/xlsx"
import { type CFB$Container, find } from "cfb"
import { child, children, isOn, parseXml } from "#common/document/xml.ts"

/** The types of the records in an .xls file that are read here. The last one ends the part that contains the styles. */
const RECORDS = { font: 0x31, style: 0xe0, end: 0x0a }
const HEADER_BYTES = 4
const STRIKE = 8
/** Styles from before Excel 97 are shorter. */
const STYLE_BYTES = 20
/** The byte whose upper six bits are the pattern of the fill. */
const PATTERN_AT = 17
const SOLID = 1 << 2

export const isCrossedOut = ({ s: fill }: CellObject) => fill?.patternType === "solid"

/** Returns false if no font is crossed out. The fills are then still those of the file. */
export function markCrossedOut(file: CFB$Container) {
  const records = find(file, "/Workbook")?.content
  if (records) return markRecords(records)
  const part = file.FileIndex[file.FullPaths.findIndex((path) => /\/styles\d*\.xml$/i.test(path))]
  const xml = new TextDecoder().decode(part && Uint8Array.from(part.content))
  if (!part || !/<(\w+:)?strike\b/.test(xml)) return false
  part.content = new TextEncoder().encode(markStyles(xml))
  return true
}

function markRecords(bytes: CFB$Container["FileIndex"][number]["content"]) {
  const readUInt16 = (at: number) => (bytes[at] ?? 0) + (bytes[at + 1] ?? 0) * 256
  const fonts: boolean[] = []
  for (let at = 0; at < bytes.length; at += HEADER_BYTES + readUInt16(at + 2)) {
    const type = readUInt16(at)
    const start = at + HEADER_BYTES
    if (type === RECORDS.end) return fonts.includes(true)
    if (type === RECORDS.font) fonts.push((readUInt16(start + 2) & STRIKE) !== 0)
    // No font has the number 4.
    if (fonts.length === 4) fonts.push(false)
    if (type !== RECORDS.style || readUInt16(at + 2) !== STYLE_BYTES) continue
    const pattern = fonts[readUInt16(start)] ? SOLID : 0
    bytes[start + PATTERN_AT] = (bytes[start + PATTERN_AT]! & 3) | pattern
  }
  return false
}

function markStyles(xml: string) {
  const fills = children(child(parseXml(xml), "fonts"), "font").map(
    (font) => `<fill><patternFill patternType="${isOn(font, "strike") ? "solid" : "none"}"/></fill>`
  )
  const styles = xml
    .replace(/<(\/?(?:\w+:)?)fills\b/g, "<$1replaced")
    .replace(/<(?:\w+:)?xf\s[^<>]*>/g, (style) =>
      style.replace(" fillId=", " replaced=").replace(" fontId=", " fillId=")
    )
  return `${styles}<fills>${fills.join("")}</fills>`
}
