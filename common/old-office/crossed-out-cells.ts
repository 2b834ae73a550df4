// Lets the package for spreadsheets tell which cells are crossed out. Of a cell's style it returns only the fill, so this
// replaces the fills of an opened file: those of crossed-out cells are solid, the others empty.

import type { CellObject } from "@e965/xlsx"
import { type CFB$Container, find, utils } from "cfb"
import { child, children, isOn, parseXml } from "#common/document/xml.ts"
import { type Font, readRichTexts } from "#common/old-office/old-rich-text.ts"

/** The types of the records in an .xls file that are read here. The last one ends the part before the sheets. */
const RECORDS = { font: 0x31, style: 0xe0, texts: 0xfc, continuation: 0x3c, end: 0x0a }
const HEADER_BYTES = 4
/** Where the record of a font has its flags, and whether its characters are raised or lowered. */
const FONT = { flags: 2, shift: 8 }
const STRIKE = 8
const TAGS_BY_SHIFT = [undefined, "sup", "sub"] as const
const PLAIN: Font = { isCrossedOut: false, tag: undefined }
/** Styles from before Excel 97 are shorter. */
const STYLE_BYTES = 20
/** The byte whose upper six bits are the pattern of the fill. */
const PATTERN_AT = 17
const SOLID = 1 << 2

const [PLAIN_FILL, SOLID_FILL] = ["none", "solid"].map(
  (pattern) => `<fill><patternFill patternType="${pattern}"/></fill>`
) as [string, string]
const SPREADSHEET = "http://schemas.openxmlformats.org/spreadsheetml/2006/main"
const EMPTY_STYLES = `<styleSheet xmlns="${SPREADSHEET}"></styleSheet>`
const STYLES_TYPE = `<Override PartName="/xl/styles.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.styles+xml"/>`

export const isCrossedOut = ({ s: fill }: CellObject) => fill?.patternType === "solid"

interface Formats {
  /** If not, the fills are still those of the file. */
  hasMarks: boolean
  /** Texts of an .xls file that have formats within them. See `readRichTexts`. */
  richTexts: ReadonlyMap<unknown, string>
}

export function markCrossedOut(file: CFB$Container): Formats {
  const records = find(file, "/Workbook")?.content
  if (records) return markRecords(records)
  const part = file.FileIndex[file.FullPaths.findIndex((path) => /\/styles\d*\.xml$/i.test(path))]
  const xml = new TextDecoder().decode(part && Uint8Array.from(part.content))
  const hasMarks = /<(\w+:)?strike\b/.test(xml)
  if (part && hasMarks) part.content = new TextEncoder().encode(markStyles(xml))
  else if (!/<(\w+:)?fill\b/.test(xml)) addFill(file, part, xml)
  return { hasMarks, richTexts: new Map() }
}

/** Without a fill, the package throws an error for each cell and catches it, which takes 50 µs. */
function addFill(file: CFB$Container, part: CFB$Container["FileIndex"][number] | undefined, xml: string) {
  const content = new TextEncoder().encode(withFills(xml || EMPTY_STYLES, [PLAIN_FILL]))
  if (part) return void (part.content = content)
  const types = find(file, "/[Content_Types].xml")
  if (!types) return
  utils.cfb_add(file, "/xl/styles.xml", content)
  types.content = new TextEncoder().encode(new TextDecoder().decode(Uint8Array.from(types.content)) + STYLES_TYPE)
}

function markRecords(bytes: CFB$Container["FileIndex"][number]["content"]): Formats {
  const readUInt16 = (at: number) => (bytes[at] ?? 0) + (bytes[at + 1] ?? 0) * 256
  const fonts: Font[] = []
  const texts: Uint8Array[] = []
  let hasTexts = false
  for (let at = 0; at < bytes.length;) {
    const type = readUInt16(at)
    if (type === RECORDS.end) break
    const size = readUInt16(at + 2)
    const start = at + HEADER_BYTES
    at = start + size
    if (type === RECORDS.font) {
      // No font has the number 4.
      if (fonts.length === 4) fonts.push(PLAIN)
      const isCrossedOut = (readUInt16(start + FONT.flags) & STRIKE) !== 0
      fonts.push({ isCrossedOut, tag: TAGS_BY_SHIFT[readUInt16(start + FONT.shift)] })
    }
    if (type === RECORDS.style && size === STYLE_BYTES) {
      const pattern = fonts[readUInt16(start)]?.isCrossedOut ? SOLID : 0
      bytes[start + PATTERN_AT] = (bytes[start + PATTERN_AT]! & 0b11) | pattern
    }
    if (type !== RECORDS.continuation) hasTexts = type === RECORDS.texts
    if (hasTexts) texts.push(Uint8Array.from(bytes.slice(start, start + size)))
  }
  const hasFormats = fonts.some(({ isCrossedOut, tag }) => isCrossedOut || tag)
  return {
    hasMarks: fonts.some(({ isCrossedOut }) => isCrossedOut),
    richTexts: hasFormats ? readRichTexts(texts, fonts) : new Map()
  }
}

function markStyles(xml: string) {
  const fills = children(child(parseXml(xml), "fonts"), "font").map((font) =>
    isOn(font, "strike") ? SOLID_FILL : PLAIN_FILL
  )
  const styles = xml.replace(/<(?:\w+:)?xf\s[^<>]*>/g, (style) =>
    style.replace(" fillId=", " replaced=").replace(" fontId=", " fillId=")
  )
  return withFills(styles, fills)
}

/** The package doesn't mind what is behind the end of the XML. */
const withFills = (xml: string, fills: readonly string[]) =>
  `${xml.replace(/<(\/?(?:\w+:)?)fills\b/g, "<$1replaced")}<fills>${fills.join("")}</fills>`
