/*
 * Reads a table file into a list of sheets, choosing the reader by extension and, for "xls", also
 * by content. Delimited text and HTML tables become a single unnamed sheet; real workbooks go to
 * the OpenDocument reader or to the workbook job, which the signal is passed to. A workbook
 * without sheets throws "document".
 */
import { failed } from "#renderer/platform/failed.ts"
import { decodeText } from "#renderer/review/artifact/content.ts"
import { extensionOf } from "#renderer/review/artifact/kind.ts"
import { readWorkbook } from "#renderer/review/artifact/worker/jobs.ts"
import { delimitedRows, separatorOf } from "./delimited.ts"
import { toSheet } from "./sheet.ts"

export async function readSheets(bytes: Uint8Array, path: string, signal: AbortSignal) {
  const extension = extensionOf(path)
  if (extension === "csv" || extension === "tsv") {
    const text = decodeText(bytes)
    return [toSheet("", delimitedRows(text, extension === "csv" ? separatorOf(text) : "\t"), String)]
  }
  // Tabs and line breaks are whitespace and pass, but another control character, such as a NUL,
  // within the first 512 bytes marks the file as binary.
  const isText = !/(?!\s)\p{Cc}/u.test(decodeText(bytes.subarray(0, 512)))
  if (extension === "xls" && isText) return [toSheet("", writtenRows(decodeText(bytes)), String)]
  const sheets =
    extension === "ods"
      ? await (await import("./open-document.ts")).readOpenDocumentSheets(bytes)
      : await readWorkbook({ bytes, formats: await numberFormatsOf(bytes) }, signal)
  if (sheets.length === 0) throw new Error("document")
  return sheets
}

/** Literature databases and offices hand out a table of HTML or plain text under this name, which Excel opens too. */
function writtenRows(text: string) {
  if (!/<table[\s>]|^\s*<\?xml/i.test(text)) return delimitedRows(text, separatorOf(text))
  const rows = new DOMParser().parseFromString(text, "text/html").querySelectorAll("tr")
  if (rows.length === 0) throw new Error("document")
  // A cell that spans columns is padded with empty ones, so that those after it stay in their
  // column: a colSpan of 3 gives its text and two blanks.
  return Array.from(rows, (row) =>
    Array.from(row.cells).flatMap((cell) => [cell.textContent.trim(), ...Array<string>(cell.colSpan - 1).fill("")])
  )
}

/** Without them the values still show, and a broken file is the reader's to refuse. */
async function numberFormatsOf(bytes: Uint8Array) {
  const { readNumberFormats } = await import("./number-formats.ts")
  return (await readNumberFormats(bytes).catch(failed("read the number formats of a workbook"))) ?? undefined
}
