// Reads the cells of a spreadsheet as texts.

import type { CellObject, WBProps, WorkSheet } from "@e965/xlsx"
import type { exactNumber } from "#common/document/cell-number.ts"
import { closeMark, lower, raise } from "#common/document/raised.ts"
import { crossOut, joinCrossedOut } from "#common/document/text-marks.ts"
import { isTrue } from "#common/document/xml.ts"
import { isCrossedOut } from "#common/old-office/crossed-out-cells.ts"
import { parseWorkbook } from "#common/old-office/workbook.ts"
import { splitMatches } from "#common/text/split-matches.ts"

/** Excel accepts no longer number format. */
const MAX_PATTERN_LENGTH = 255

export interface SheetCells {
  name: string
  isHidden: boolean
  /** Undefined if it can't be read. */
  sheet: WorkSheet | undefined
  /** The texts of the cells. Rows and cells without a text are absent. */
  rows: string[][]
}

export interface CellSettings {
  isFrom1904: boolean
  /** Some programs leave the formulas to Excel, and save 0 as the result of each. */
  isUncalculated: boolean
}

/** Throws the same errors as `parseWorkbook`. */
export async function readSheets(
  source: Uint8Array | string,
  textOf: (cell: CellObject, settings: CellSettings) => string,
  maxRows?: number
) {
  const { SheetNames: names, Sheets: sheets, Workbook: properties } = await parseWorkbook(source, maxRows)
  const settings = settingsOf(properties)
  return names.map((name, index): SheetCells => {
    const rows: string[][] = []
    sheets[name]?.["!data"]?.forEach((cells, row) =>
      cells.forEach((cell, column) => {
        const text = textOf(cell, settings)
        if (text.trim() !== "") (rows[row] ??= [])[column] = text
      })
    )
    return { name, isHidden: Boolean(properties?.Sheets?.[index]?.Hidden), sheet: sheets[name], rows }
  })
}

/** The types of the package leave out how a workbook is calculated. */
const settingsOf = (properties?: WBProps & { CalcPr?: { fullCalcOnLoad?: string } }): CellSettings => ({
  isFrom1904: Boolean(properties?.WBProps?.date1904),
  isUncalculated: isTrue(properties?.CalcPr?.fullCalcOnLoad)
})

export function cellText(cell: CellObject, settings: CellSettings, numberText: typeof exactNumber) {
  const { t: type, v: value, w: shown = String(value ?? ""), f: formula, h: html = "", z = "" } = cell
  const pattern = String(z).length > MAX_PATTERN_LENGTH ? "" : String(z)
  // Programs other than Excel save formulas without their results.
  if (formula && (type === "z" || (settings.isUncalculated && value === 0))) return `=${formula}`
  if (type === "z") return ""
  const isRich = /<s(u[bp])?>/.test(html) || (isCrossedOut(cell) && html.includes("<span style="))
  if (type === "s" && isRich) return fromRichText(html, isCrossedOut(cell))
  const text = type === "n" && typeof value === "number" ? numberText(value, pattern || "General", settings) : shown
  return isCrossedOut(cell) ? crossOut(text) : text
}

/** Whether some characters are raised or lowered. */
export const hasShifts = ({ h: html = "" }: CellObject) => /<su[bp]>/.test(html)

/**
 * The package writes the formats of a text as HTML, but doesn't escape the text. Runs without a format of their own have
 * that of the cell.
 */
const fromRichText = (html: string, isCrossedOut: boolean) =>
  joinCrossedOut(
    splitMatches(html.replaceAll("<br/>", "\n"), /<span style="[^"]*">(.*?)<\/span>/gs)
      .map(({ text, match }) => {
        const run = match?.[1] ?? text
        const isRunCrossedOut = match ? run.includes("<s>") : isCrossedOut
        return isRunCrossedOut ? crossOut(run) : run
      })
      .join("")
      .replace(/<\/?([bis]|baseline|span)>/g, "")
  )
    .replace(/<\/(su[bp])><\1>/g, "")
    .replace(/<su([bp])>((?:(?!<su[bp]>).)*?)<\/su[bp]>(?=(\d?))/gs, (_, kind, text, next) =>
      closeMark((kind === "p" ? raise : lower)(text), next)
    )
