import { decodeText } from "#renderer/review/artifact/content.ts"
import { extensionOf } from "#renderer/review/artifact/kind.ts"
import { readWorkbook } from "#renderer/review/artifact/worker/jobs.ts"
import { delimitedRows } from "./delimited.ts"
import { toSheet } from "./sheet.ts"

export async function readSheets(bytes: Uint8Array, path: string, signal: AbortSignal) {
  const extension = extensionOf(path)
  if (extension === "csv" || extension === "tsv") {
    return [toSheet("", delimitedRows(decodeText(bytes), extension === "csv" ? "," : "\t"), String)]
  }
  const sheets =
    extension === "ods"
      ? await (await import("./open-document.ts")).readOpenDocumentSheets(bytes)
      : await readWorkbook(bytes, signal)
  if (sheets.length === 0) throw new Error("document")
  return sheets
}
