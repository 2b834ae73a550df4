// Reads the cells of a workbook as a spreadsheet program shows them.

import type { CellObject, WorkSheet } from "@e965/xlsx"
import { shownNumber } from "#common/document/cell-number.ts"
import { type CellSettings, cellText, hasShifts, readSheets } from "#common/document/cells.ts"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { throwOfficeError } from "#common/old-office/container.ts"
import { isOleContainer, isText } from "#common/old-office/signature.ts"
import { unpackOfficeFile } from "#renderer/content/artifact/office/package.ts"
import { toShiftedDigits } from "#renderer/content/artifact/raised-digits.ts"
import { cellKey, MAX_COLUMNS, MAX_ROWS, type Sheet } from "#renderer/content/artifact/sheet/sheet.ts"
import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"

const MAX_XML_BYTES = 96 * 1024 * 1024
/** Excel's own limit. Only a damaged file has longer texts. */
const MAX_CELL_LENGTH = 32_767

serveWorkerJob(async (bytes: Uint8Array<ArrayBuffer>) => {
  const isOld = isOleContainer(bytes)
  // Text files are decoded here, so the reader gets a string for them and bytes for both kinds of
  // workbook.
  const text = isText(bytes) ? decodeAnyEncoding(bytes) : undefined
  // The reader unpacks whatever it is given.
  if (!isOld && text === undefined) await unpackOfficeFile(bytes, MAX_XML_BYTES)
  // Asks for one row more than is shown, so that `cut` can tell a sheet of exactly MAX_ROWS rows
  // from a longer one.
  const sheets = readSheets(text ?? bytes, shownText, MAX_ROWS + 1)
  // Rows and cells may be missing from the lists. `Array.from` visits such gaps, which `map` would
  // skip, so the defaults turn them into empty rows and empty texts.
  return (await (isOld ? sheets.catch(throwOfficeError) : sheets))
    .filter(({ sheet }) => sheet && sheet["!type"] !== "chart")
    .map(({ name, isHidden, sheet, rows }): Sheet => ({
      name,
      rows: Array.from(rows.slice(0, MAX_ROWS), (cells = []) =>
        Array.from(cells.slice(0, MAX_COLUMNS), (text = "") => text.slice(0, MAX_CELL_LENGTH))
      ),
      cut: rows.length > MAX_ROWS || rows.some(({ length }) => length > MAX_COLUMNS),
      spans: spansOf(sheet!),
      hidden: { sheet: isHidden, rows: hiddenIndexes(sheet!["!rows"]), columns: hiddenIndexes(sheet!["!cols"]) }
    }))
})

function shownText(cell: CellObject, settings: CellSettings) {
  const text = cellText(cell, settings, shownNumber)
  // Without shifts, "^" and "_" are ordinary characters of the text and must stay.
  if (!hasShifts(cell)) return text
  // Takes one digit, or a whole number in braces: "x^23" shifts just the 2, "x^{23}" both digits.
  return text.replace(/([\^_])(?:(\d)|\{(-?\d+)\})/g, (_, sign, digit, digits) =>
    toShiftedDigits(digit ?? digits, sign === "^")
  )
}

const hiddenIndexes = (items: readonly ({ hidden?: boolean } | undefined)[] = []) =>
  new Set(items.flatMap((item, index) => (item?.hidden ? [index] : [])))

/**
 * Maps the cells of merged columns to the width to draw: the first cell gets the number of
 * columns, the ones it covers get 0. Merging columns 2 to 4 gives 3, 0, 0. Just the top row of a
 * merged range is entered.
 */
function spansOf({ "!merges": merges = [] }: WorkSheet) {
  const spans = new Map<string, number>()
  for (const { s: start, e: last } of merges) {
    const end = Math.min(last.c + 1, MAX_COLUMNS)
    // Skips ranges with fewer than two columns in view, also those that begin beyond the last
    // column shown.
    if (end - start.c < 2 || start.r >= MAX_ROWS) continue
    for (let column = start.c; column < end; column++)
      spans.set(cellKey(start.r, column), column === start.c ? end - start.c : 0)
  }
  return spans
}
