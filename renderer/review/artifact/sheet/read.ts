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
  const sheets =
    extension === "ods"
      ? await (await import("./open-document.ts")).readOpenDocumentSheets(bytes)
      : await readWorkbook({ bytes, formats: await numberFormatsOf(bytes) }, signal)
  if (sheets.length === 0) throw new Error("document")
  return sheets
}

/** Without them the values still show, and a broken file is the reader's to refuse. */
async function numberFormatsOf(bytes: Uint8Array) {
  const { readNumberFormats } = await import("./number-formats.ts")
  return (await readNumberFormats(bytes).catch(failed("read the number formats of a workbook"))) ?? undefined
}
