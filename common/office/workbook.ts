// Reads spreadsheets of any version. An .xls file may also contain an HTML table or plain text, as literature databases
// export it.

import { read, set_cptable, write } from "@e965/xlsx"
import * as codePages from "@e965/xlsx/dist/cpexcel.full.mjs"
import { openOleContainer, withOfficeErrors } from "#common/office/container.ts"
import { isOleContainer } from "#common/office/signature.ts"

/** Converts a spreadsheet to an .xlsx file. Throws the same errors as `openOleContainer`. */
export const convertToXlsx = (source: Uint8Array | string) =>
  withOfficeErrors(() => {
    const workbook = parseWorkbook(source)
    return new Uint8Array<ArrayBuffer>(write(workbook, { type: "array", bookType: "xlsx", compression: true }))
  })

/** Throws other errors than `withOfficeErrors` for damaged files. */
export function parseWorkbook(source: Uint8Array | string) {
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
