// Converts the cell formats of a workbook into styles of the snapshot.

import { child, children, isTrue, type XmlElement } from "#common/document/xml.ts"
import { withoutAbsent } from "#common/json.ts"
import type { Style } from "#desktop/cloud/import/sheet/snapshot.ts"

/**
 * Several names share a number, for example "fill" and "left". A name that isn't listed gives
 * undefined, and the setting is then left out of the style.
 */
const HORIZONTAL: Record<string, number> = { left: 1, center: 2, right: 3, justify: 4, fill: 1, distributed: 2 }
const VERTICAL: Record<string, number> = { top: 1, center: 2, bottom: 3, distributed: 2, justify: 1 }
const SIDES = { t: "top", b: "bottom", l: "left", r: "right" }
/** The snapshot's border codes are positions in this list, starting at 1. */
const BORDERS = (
  "thin hair dotted dashed dashDot dashDotDot double medium mediumDashed mediumDashDot mediumDashDotDot " +
  "slantDashDot thick"
).split(" ")
/**
 * The fallback for a line name that `BORDERS` doesn't contain: `indexOf` gives -1, adding 1 gives
 * 0, and `||` then picks this code.
 */
const THIN = 1

/** The formats that a file refers to only by number. Those that depend on the locale are as in Chinese Excel. */
const BUILT_IN_FORMATS: [pattern: string, ...ids: number[]][] = [
  ["0", 1],
  ["0.00", 2],
  ["#,##0", 3],
  ["#,##0.00", 4],
  ['"¥"#,##0;"¥"-#,##0', 5],
  ['"¥"#,##0;[Red]"¥"-#,##0', 6],
  ['"¥"#,##0.00;"¥"-#,##0.00', 7],
  ['"¥"#,##0.00;[Red]"¥"-#,##0.00', 8],
  ["0%", 9],
  ["0.00%", 10],
  ["0.00E+00", 11],
  ["# ?/?", 12],
  ["# ??/??", 13],
  ["yyyy/m/d", 14],
  ["d-mmm-yy", 15],
  ["d-mmm", 16],
  ["mmm-yy", 17],
  ["h:mm AM/PM", 18],
  ["h:mm:ss AM/PM", 19],
  ["h:mm", 20],
  ["h:mm:ss", 21],
  ["yyyy/m/d h:mm", 22],
  ['yyyy"年"m"月"', 27, 36, 50, 52, 57],
  ['m"月"d"日"', 28, 29, 51, 53, 54, 58],
  ["m-d-yy", 30],
  ['yyyy"年"m"月"d"日"', 31],
  ['h"时"mm"分"', 32, 34, 55],
  ['h"时"mm"分"ss"秒"', 33, 35, 56],
  ["#,##0 ;(#,##0)", 37],
  ["#,##0 ;[Red](#,##0)", 38],
  ["#,##0.00;(#,##0.00)", 39],
  ["#,##0.00;[Red](#,##0.00)", 40],
  ["mm:ss", 45],
  ["[h]:mm:ss", 46],
  ["mm:ss.0", 47],
  ["##0.0E+0", 48],
  ["@", 49]
]

/** Returns the styles by the index that cells refer to. A format without any setting is undefined. */
export function readStyles(styleSheet: XmlElement | undefined) {
  // Relies on each list being named like its entries plus an "s", as with "font" in "fonts" or
  // "numFmt" in "numFmts".
  const list = (name: string) => children(child(styleSheet, `${name}s`), name)
  const fonts = list("font")
  const fills = list("fill")
  const borders = list("border")
  // Later entries of a map replace earlier ones, so a format that the file defines itself wins
  // over the built-in one with the same number.
  const patterns = new Map<number, string | undefined>([
    ...BUILT_IN_FORMATS.flatMap(([pattern, ...ids]) => ids.map((id) => [id, pattern] as const)),
    ...list("numFmt").map(({ attributes }) => [Number(attributes["numFmtId"]), attributes["formatCode"]] as const)
  ])

  // Cells refer to formats by position, so a format without settings must keep its place as
  // undefined. Filtering it out would shift the styles of the cells after it.
  return children(child(styleSheet, "cellXfs"), "xf").map((format): Style | undefined => {
    // These are strings or missing. A missing id becomes NaN, which finds no entry in the lists or
    // the map, so that part of the style stays empty.
    const { fontId, fillId, borderId, numFmtId } = format.attributes
    const { horizontal = "", vertical = "", wrapText } = child(format, "alignment")?.attributes ?? {}
    const fill = child(fills[Number(fillId)], "patternFill")
    const pattern = patterns.get(Number(numFmtId))
    // The background is taken from `fgColor`, and only for solid fills; other patterns are
    // dropped. The format "General" is left out because it sets nothing.
    const style: Style = {
      ...withoutAbsent({ bg: fill?.attributes["patternType"] === "solid" ? colour(fill, "fgColor") : undefined }),
      ...fontStyle(fonts[Number(fontId)]),
      ...withoutAbsent({ ht: HORIZONTAL[horizontal], vt: VERTICAL[vertical] }),
      ...(isTrue(wrapText) && { tb: 3 }),
      ...(pattern && pattern !== "General" && { n: { pattern } }),
      ...borderStyle(borders[Number(borderId)])
    }
    return Object.keys(style).length > 0 ? style : undefined
  })
}

function fontStyle(font: XmlElement | undefined): Style {
  const value = (name: string) => child(font, name)?.attributes["val"]
  // An element without a value counts as switched on: `<b/>` is bold, but `<i val="0"/>` isn't
  // italic and `<u val="none"/>` isn't underlined.
  const has = (name: string) => child(font, name) && !["0", "false", "none"].includes(value(name) ?? "")
  // A missing size gives NaN, which `||` turns into undefined, so `withoutAbsent` drops it like
  // the other absent settings.
  return {
    ...(has("b") && { bl: 1 }),
    ...(has("i") && { it: 1 }),
    ...(has("u") && { ul: { s: 1 } }),
    ...(has("strike") && { st: { s: 1 } }),
    ...withoutAbsent({ ff: value("name"), fs: Number(value("sz")) || undefined, cl: colour(font, "color") })
  }
}

function borderStyle(border: XmlElement | undefined): Style {
  const sides = Object.entries(SIDES).flatMap(([key, name]) => {
    const side = child(border, name)
    const line = side?.attributes["style"]
    // Files often list a side without a line, such as `<left/>`. Such sides are skipped, and if
    // none remains, `bd` is left out altogether.
    if (!line || line === "none") return []
    return [[key, { s: BORDERS.indexOf(line) + 1 || THIN, ...withoutAbsent({ cl: colour(side, "color") }) }] as const]
  })
  return sides.length > 0 ? { bd: Object.fromEntries(sides) } : {}
}

/** Returns undefined for a colour that is given only by theme or index. */
function colour(parent: XmlElement | undefined, name: string) {
  const argb = child(parent, name)?.attributes["rgb"]?.replace("#", "").trim() ?? ""
  // Accepts six digits, or eight with the opacity in front, which is dropped: "FFff0000" becomes
  // "#FF0000". Any other length gives undefined.
  const digits = /^(?:[\da-f]{2})?([\da-f]{6})$/i.exec(argb)?.[1]
  return digits ? { rgb: `#${digits.toUpperCase()}` } : undefined
}
