// The value and the formula of one cell.

import { format, isDateFormat } from "numfmt"
import { withoutAbsent } from "#common/json.ts"
import type { Cell } from "#desktop/cloud/import/sheet/snapshot.ts"
import { movedFormula } from "#desktop/cloud/import/sheet/xlsx/address.ts"
import { child, children, type XmlElement } from "#desktop/cloud/import/sheet/xlsx/xml.ts"

export interface CellScope {
  sharedStrings: readonly string[]
  /** Old Excel for Mac counts days from 1904. */
  isFrom1904: boolean
  /** The sheet's filled formulas, each of which is written only in its first cell. */
  sharedFormulas: Map<string | undefined, Place & { text: string }>
}

interface Place {
  row: number
  column: number
}

const DAYS_TO_1904 = 1462

export function readCell(cell: XmlElement, place: Place, pattern: string | undefined, scope: CellScope): Cell {
  const formula = formulaOf(child(cell, "f"), place, scope)
  let value = storedValue(cell, scope)
  if (typeof value === "number" && pattern && isDateFormat(pattern)) {
    // Less than a day is a time, and "[h]" a duration.
    const days = scope.isFrom1904 && value >= 1 && !/\[(h+|m+|s+)\]/i.test(pattern) ? value + DAYS_TO_1904 : value
    value = formula ? days : format(pattern, days, { throws: false, nbsp: false })
  }
  return withoutAbsent({ v: value === "" ? undefined : value, f: formula && `=${formula}` })
}

/** The runs joined, without the phonetic guides beside them. */
export const richText = (text: XmlElement | undefined) =>
  unescaped([text, ...children(text, "r")].map((run) => child(run, "t")?.text ?? "").join(""))

function formulaOf(formula: XmlElement | undefined, place: Place, { sharedFormulas }: CellScope) {
  if (formula?.attributes["t"] !== "shared") return formula?.text || undefined
  const index = formula.attributes["si"]
  if (formula.text) sharedFormulas.set(index, { ...place, text: formula.text })
  const first = sharedFormulas.get(index)
  return first && movedFormula(first.text, place.row - first.row, place.column - first.column)
}

function storedValue(cell: XmlElement, { sharedStrings }: CellScope) {
  const type = cell.attributes["t"] ?? "n"
  if (type === "inlineStr") return richText(child(cell, "is"))
  const text = child(cell, "v")?.text
  if (!text) return undefined
  if (type === "s") return sharedStrings[Number(text)]
  if (type === "b") return text === "1" || text === "true"
  return type === "n" && Number.isFinite(Number(text)) ? Number(text) : unescaped(text)
}

/** Characters that XML can't hold are written as "_x000D_". */
const unescaped = (text: string) =>
  text.replace(/_x([\da-f]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
