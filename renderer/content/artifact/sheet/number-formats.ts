// Reads the number formats of an .xlsx file: 0.153 as 15.3%, 7 as 007. The workbook reader returns plain values.

import { openArchive } from "#renderer/content/artifact/archive/zip.ts"

export interface NumberFormats {
  /** By the index of a cell's style. Undefined is the general format. */
  patterns: (string | undefined)[]
  /** The archive's entry for each sheet, by the sheet's name. */
  parts: Map<string, string>
}

/** Formats that files reference by number only. The workbook reader handles those of dates. */
const BUILT_IN: Record<string, string> = {
  1: "0",
  2: "0.00",
  3: "#,##0",
  4: "#,##0.00",
  9: "0%",
  10: "0.00%",
  11: "0.00E+00",
  12: "# ?/?",
  13: "# ??/??",
  37: "#,##0;(#,##0)",
  38: "#,##0;(#,##0)",
  39: "#,##0.00;(#,##0.00)",
  40: "#,##0.00;(#,##0.00)",
  48: "##0.0E+0"
}

export async function readNumberFormats(bytes: Uint8Array): Promise<NumberFormats | undefined> {
  const archive = await openArchive(bytes)
  if (!archive.names.includes("xl/styles.xml")) return undefined
  const styles = await archive.readXML("xl/styles.xml")
  const ownFormats = new Map(attributes(styles, "numFmts > numFmt", "numFmtId", "formatCode"))
  const patterns = Array.from(styles.querySelectorAll("cellXfs > xf"), (style) => {
    const id = style.getAttribute("numFmtId") ?? ""
    const pattern = ownFormats.get(id) ?? BUILT_IN[id]
    return pattern?.toLowerCase() === "general" ? undefined : pattern
  })

  const relations = await archive.readXML("xl/_rels/workbook.xml.rels")
  const targets = new Map(attributes(relations, "Relationship", "Id", "Target"))
  const parts = attributes(await archive.readXML("xl/workbook.xml"), "sheet", "name", "r:id").map(([name, id]) => {
    const target = targets.get(id) ?? ""
    return [name, target.startsWith("/") ? target.slice(1) : `xl/${target}`] as const
  })
  return { patterns, parts: new Map(parts) }
}

const attributes = (xml: Document, selector: string, key: string, value: string) =>
  Array.from(
    xml.querySelectorAll(selector),
    (element) => [element.getAttribute(key) ?? "", element.getAttribute(value) ?? ""] as const
  )
