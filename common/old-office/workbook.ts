// Reads spreadsheets of any version. An .xls file may also contain an HTML table or plain text, as literature databases
// export it.

import {
  type CellObject,
  CFB,
  parse_xlscfb,
  parse_zip,
  type ParsingOptions,
  read,
  set_cptable,
  type WorkBook,
  write
} from "@e965/xlsx"
import { type CFB$Container, find } from "cfb"
import { openOleContainer, throwOfficeError } from "#common/old-office/container.ts"
import { markCrossedOut } from "#common/old-office/crossed-out-cells.ts"
import { decryptWorkbook } from "#common/old-office/default-password.ts"
import { isOleContainer, isZip } from "#common/old-office/signature.ts"

/** What the package doesn't declare. The functions parse an opened file. */
declare module "@e965/xlsx" {
  function parse_zip(file: CFB$Container, options: ParsingOptions): WorkBook
  function parse_xlscfb(file: CFB$Container, options: ParsingOptions): WorkBook
}

/** Excel's own limits. A damaged file can name any cell. */
const [MAX_ROWS, MAX_COLUMNS] = [1_048_576, 16_384]

/** Converts a spreadsheet to an .xlsx file. Throws the same errors as `openOleContainer`. */
export async function convertToXlsx(source: Uint8Array | string) {
  const workbook = await parseWorkbook(source).catch(throwOfficeError)
  return new Uint8Array<ArrayBuffer>(write(workbook, { type: "array", bookType: "xlsx", compression: true }))
}

/** Throws other errors than `convertToXlsx` for damaged files. Reads all rows unless there is a maximum. */
export async function parseWorkbook(source: Uint8Array | string, sheetRows = 0) {
  const common: ParsingOptions = { cellNF: true, dateNF: "yyyy/m/d", dense: true, sheetRows }
  if (typeof source === "string") return limitCells(read(source, { ...common, type: "string", raw: true }))
  const old = isOleContainer(source) ? await openOldWorkbook(source) : undefined
  // Files from before Excel 97 store Chinese in the encoding of the system.
  if (old) set_cptable(await import("@e965/xlsx/dist/cpexcel.full.mjs"))
  try {
    const options = { ...common, cellStyles: true, sheetStubs: true }
    const file = old ?? (isZip(source) ? (CFB.read(source, { type: "buffer" }) as CFB$Container) : undefined)
    const { hasMarks = false, richTexts } = file ? markCrossedOut(file) : {}
    const parse = old ? parse_xlscfb : parse_zip
    const workbook = limitCells(file ? parse(file, options) : read(source, { type: "array", ...options }))
    for (const { "!data": rows } of Object.values(workbook.Sheets))
      rows?.forEach((cells) =>
        cells.forEach((cell) => {
          nameDateFormat(cell)
          if (cell.s && !hasMarks) cell.s = undefined
          const html = richTexts?.get(cell.v)
          if (html) cell.h = html
        })
      )
    return workbook
  } catch (error) {
    const isLocked = error instanceof Error && /password|encrypt/i.test(error.message)
    throw isLocked ? new Error("password", { cause: error }) : error
  }
}

async function openOldWorkbook(bytes: Uint8Array) {
  const { container, stream } = openOleContainer(bytes)
  const records = stream("Workbook")
  const plain = records && (await decryptWorkbook(records))
  // Written in place, because the package has added functions to the array.
  const content = find(container, "/Workbook")?.content
  if (content) plain?.forEach((byte, index) => (content[index] = byte))
  return container
}

function limitCells(workbook: WorkBook) {
  for (const { "!data": rows = [] } of Object.values(workbook.Sheets)) {
    rows.length = Math.min(rows.length, MAX_ROWS)
    rows.forEach((cells) => (cells.length = Math.min(cells.length, MAX_COLUMNS)))
  }
  return workbook
}

/** The package shows the dates of Chinese versions of Excel as dates, but doesn't name their format. */
function nameDateFormat(cell: CellObject) {
  if (!cell.z && cell.t === "n" && /^\d+\/\d+\/\d+$/.test(cell.w ?? "")) cell.z = "yyyy/m/d"
}
