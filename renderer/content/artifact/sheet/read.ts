import { isText } from "#common/office/signature.ts"
import { decodeText } from "#renderer/content/artifact/artifact-content.ts"
import { extensionOf } from "#renderer/content/artifact/kind.ts"
import { delimitedRows, separatorOf } from "#renderer/content/artifact/sheet/delimited.ts"
import { MAX_COLUMNS, MAX_ROWS, type Sheet, toSheet } from "#renderer/content/artifact/sheet/sheet.ts"
import { readWorkbook } from "#renderer/content/artifact/worker/jobs.ts"

export async function readSheets(bytes: Uint8Array, path: string, signal: AbortSignal): Promise<Sheet[]> {
  const extension = extensionOf(path)
  if (extension === "csv" || extension === "tsv") {
    const text = decodeText(bytes)
    return [toSheet("", delimitedRows(text, extension === "csv" ? separatorOf(text) : "\t"), String)]
  }
  if (extension === "xls" && isText(bytes)) return [toSheet("", readTextRows(decodeText(bytes)), String)]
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
  return expandMergedCells(
    Array.from(rows)
      .slice(0, MAX_ROWS + 1)
      .map((row) => Array.from(row.cells))
  )
}

/** Puts the text of a merged cell into the first place that it covers, and leaves the others empty. */
function expandMergedCells(rows: HTMLTableCellElement[][]) {
  const texts: string[][] = rows.map(() => [])
  for (const [index, cells] of rows.entries()) {
    const row = texts[index]!
    let column = 0
    for (const { textContent, rowSpan, colSpan } of cells) {
      while (row[column] !== undefined) column++
      if (column > MAX_COLUMNS) break
      const end = Math.min(column + colSpan, MAX_COLUMNS + 1)
      for (const covered of texts.slice(index, index + rowSpan))
        for (let cell = column; cell < end; cell++) covered[cell] = ""
      row[column] = textContent.trim()
    }
  }
  return texts
}
