// Opens an .xlsx file within the limits of an import.

import { isXml, openParts } from "#common/document/parts.ts"
import { listZip, zipEntrySizes } from "#common/document/zip.ts"
import { messageText } from "#common/native/message-text.ts"
import { sheetUnzipBytes } from "#desktop/cloud/import/limits.ts"

export const DAMAGED = messageText("cloud.sheetDamaged")

const BUDGET = {
  limit: sheetUnzipBytes,
  tooLarge: messageText("cloud.sheetUnpacked"),
  damaged: DAMAGED
}

/** Returns the total unzipped size of the XML parts, without keeping them in memory. */
export async function sheetXMLBytes(bytes: Uint8Array) {
  const sizes = await zipEntrySizes(await listZip(bytes, BUDGET), BUDGET)
  return [...sizes].reduce((sum, [name, size]) => sum + (isXml(name) ? size : 0), 0)
}

export const openWorkbook = (bytes: Uint8Array) => openParts(bytes, BUDGET, "xl/workbook.xml")
