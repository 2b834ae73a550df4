// Spreadsheets of any age. An .xls file may also be a table of HTML or plain text, as literature databases export them.

import { read, set_cptable, utils, write } from "@e965/xlsx"
import * as codePages from "@e965/xlsx/dist/cpexcel.full.mjs"
import { attempt, openContainer } from "#common/office/container.ts"
import { isContainer } from "#common/office/signature.ts"

/** What a spreadsheet program would make of it as an .xlsx file. Fails as `openContainer` does. */
export const modernWorkbook = (source: Uint8Array | string) =>
  attempt(() => {
    const workbook = open(source)
    return new Uint8Array<ArrayBuffer>(write(workbook, { type: "array", bookType: "xlsx", compression: true }))
  })

/** The cells as they show, with tabs between them. */
export const sheetTexts = (source: Uint8Array | string) =>
  attempt(() => {
    const { SheetNames: names, Sheets: sheets } = open(source)
    return names.map((name) => `${name}\n${utils.sheet_to_csv(sheets[name]!, { FS: "\t", blankrows: false })}`)
  })

function open(source: Uint8Array | string) {
  // The oldest ones hold Chinese in the encoding of the system.
  set_cptable(codePages)
  if (typeof source === "string") return read(source, { type: "string", raw: true })
  if (isContainer(source)) openContainer(source)
  try {
    return read(source, { type: "array", cellNF: true, cellStyles: true, dateNF: "yyyy/m/d" })
  } catch (error) {
    const isLocked = error instanceof Error && /password|encrypt/i.test(error.message)
    throw isLocked ? new Error("password", { cause: error }) : error
  }
}
