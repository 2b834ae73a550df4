// Parses cell references such as "B7" into indexes that start at 0.

import type { CellRange } from "#desktop/cloud/import/sheet/snapshot.ts"

/**
 * Matches strings, sheet names and other tokens to skip, then a cell, a range of whole columns, or a range of whole
 * rows.
 */
const FORMULA_TOKEN =
  /"[^"]*"|'[^']*'|\[[^\]]*\]|(?<![\p{L}\d_.$])(\$?[A-Z]{1,3}\$?\d+|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\d_.(![])/gu

export function parseCell(reference = "") {
  const [, letters, digits] = /^\$?([a-z]{1,3})\$?([1-9]\d*)$/i.exec(reference) ?? []
  return letters ? { row: Number(digits) - 1, column: columnIndex(letters) } : undefined
}

export function rangeToDims(range: string): CellRange | undefined {
  const ends = range.split(":")
  const [from, to] = ends.map((end) => parseCell(end))
  if (ends.length !== 2 || !from || !to) return undefined
  return {
    startRow: Math.min(from.row, to.row),
    startColumn: Math.min(from.column, to.column),
    endRow: Math.max(from.row, to.row),
    endColumn: Math.max(from.column, to.column)
  }
}

/** Returns a formula as it reads after it has been filled that many rows down and columns to the right. */
export const shiftFormula = (formula: string, rows: number, columns: number) =>
  formula.replace(FORMULA_TOKEN, (token, reference?: string) =>
    reference === undefined
      ? token
      : reference.replace(/\$?(?:[A-Z]+|\d+)/g, (part) => {
          if (part.startsWith("$")) return part
          return /\d/.test(part) ? String(Number(part) + rows) : columnLetters(columnIndex(part) + columns)
        })
  )

const columnIndex = (letters: string) =>
  Array.from(letters.toUpperCase()).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1

const columnLetters = (index: number): string =>
  index < 0 ? "" : columnLetters(Math.floor(index / 26) - 1) + String.fromCharCode(65 + (index % 26))
