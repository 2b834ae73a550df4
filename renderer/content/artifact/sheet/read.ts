import { decodeSavedText } from "#common/document/web-page.ts"
import { placeCells } from "#common/document/web-table.ts"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { extensionOf } from "#common/file-name/file-type.ts"
import { isText } from "#common/old-office/signature.ts"
import { delimitedRows, separatorOf } from "#renderer/content/artifact/sheet/delimited.ts"
import { MAX_ROWS, type Sheet, toSheet } from "#renderer/content/artifact/sheet/sheet.ts"
import { readWorkbook } from "#renderer/content/artifact/worker/jobs.ts"

const XML_WORKBOOK = /<(\w+:)?Workbook[\s>]/
/** Comments and a declaration stand before the first element. */
const MAX_XML_HEAD = 4096

export async function readSheets(bytes: Uint8Array, path: string, signal: AbortSignal): Promise<Sheet[]> {
  const extension = extensionOf(path)
  if (extension === "csv" || extension === "tsv") {
    const text = decodeAnyEncoding(bytes)
    return [toSheet("", delimitedRows(text, extension === "csv" ? separatorOf(text) : "\t"), String)]
  }
  if (extension === "xls" && isText(bytes)) {
    const text = decodeSavedText(bytes)
    // Statistics programs write Excel's own XML from before 2007.
    if (!XML_WORKBOOK.test(text.slice(0, MAX_XML_HEAD))) return [toSheet("", readTextRows(text), String)]
  }
  const sheets =
    extension === "ods"
      ? await (await import("#renderer/content/artifact/sheet/open-document.ts")).readOpenDocumentSheets(bytes)
      : await readWorkbook(bytes, signal)
  if (sheets.length === 0) throw new Error("document")
  return sheets
}

/** Literature databases and offices export HTML tables or plain text as .xls files, which Excel opens too. */
function readTextRows(text: string) {
  if (!/<table[\s>]|^\s*<\?xml/i.test(text)) return delimitedRows(text, separatorOf(text))
  const rows = new DOMParser().parseFromString(text, "text/html").querySelectorAll("tr")
  if (rows.length === 0) throw new Error("document")
  const sources = Array.from(rows)
    .slice(0, MAX_ROWS + 1)
    .map((row) => ({ section: row.parentNode, cells: Array.from(row.cells) }))
  return placeCells(sources, (cell, name) => cell.getAttribute(name)).map((places) =>
    places.map((place) => (typeof place === "object" ? place.textContent.trim() : ""))
  )
}
