// Reads spreadsheets of any version. An .xls file may also contain an HTML table or plain text, as literature databases
// export it.

import { read, set_cptable, utils, write } from "@e965/xlsx"
import * as codePages from "@e965/xlsx/dist/cpexcel.full.mjs"
import { openOleContainer, withOfficeErrors } from "#common/office/container.ts"
import { isOleContainer } from "#common/office/signature.ts"

/** Converts a spreadsheet to an .xlsx file. Throws the same errors as `openOleContainer`. */
export const convertToXlsx = (source: Uint8Array | string) =>
  withOfficeErrors(() => {
    const workbook = parseWorkbook(source)
    return new Uint8Array<ArrayBuffer>(write(workbook, { type: "array", bookType: "xlsx", compression: true }))
  })

/**
 * Returns the name of each sheet, and the displayed texts of its cells, separated by tabs. Programs other than Excel
 * save formulas without their results, so those are shown themselves.
 */
export const sheetTexts = (source: Uint8Array | string) =>
  withOfficeErrors(() => {
    const { SheetNames: names, Sheets: sheets } = parseWorkbook(source)
    return names.map((name) => {
      const sheet = sheets[name]!
      for (const cell of Object.values(sheet)) {
        if (cell?.t === "z" && cell.f) Object.assign(cell, { t: "s", v: `=${cell.f}` })
      }
      return { title: name, text: utils.sheet_to_csv(sheet, { FS: "\t", blankrows: false }) }
    })
  })

function parseWorkbook(source: Uint8Array | string) {
  // Files from before Excel 97 store Chinese in the encoding of the system.
  set_cptable(codePages)
  if (typeof source === "string") return read(source, { type: "string", raw: true })
  if (isOleContainer(source)) openOleContainer(source)
  try {
    return read(source, { type: "array", cellNF: true, cellStyles: true, dateNF: "yyyy/m/d" })
  } catch (error) {
    const isLocked = error instanceof Error && /password|encrypt/i.test(error.message)
    throw isLocked ? new Error("password", { cause: error }) : error
  }
}
