// Writes the numbers of a chart as a table, which has a row for each series.

import { exactNumber } from "#common/document/cell-number.ts"
import { textIn } from "#common/document/office-text.ts"
import { child, children, isTrue, type XmlElement } from "#common/document/xml.ts"

export function chartText(root: XmlElement | undefined) {
  const chart = child(root, "chart")
  const isFrom1904 = isTrue(child(root, "date1904")?.attributes["val"])
  const rows = [`[Chart] ${textIn(child(chart, "title")).trim().replace(/\s+/g, " ")}`.trim()]
  let lastHeader = ""
  for (const series of child(chart, "plotArea")?.children.flatMap((group) => children(group, "ser")) ?? []) {
    const pointsOf = (...names: string[]) => points(names.map((name) => child(series, name)).find(Boolean), isFrom1904)
    const header = ["", ...pointsOf("cat", "xVal")].join("\t")
    if (header !== lastHeader) rows.push(header)
    lastHeader = header
    const name = child(child(series, "tx"), "v")?.text ?? pointsOf("tx")[0]
    rows.push([name, ...pointsOf("val", "yVal")].join("\t"))
  }
  return `${rows.join("\n")}\n`
}

/** Programs leave out the points without a value. */
function points(data: XmlElement | undefined, isFrom1904: boolean) {
  const [source] = data?.children ?? []
  const cache = source?.children.find(({ name }) => name.endsWith("Cache")) ?? source
  const pattern = child(cache, "formatCode")?.text || "General"
  const texts: string[] = []
  for (const point of children(child(cache, "lvl") ?? cache, "pt")) {
    const text = child(point, "v")?.text ?? ""
    const isNumber = cache?.name.startsWith("num") && Number.isFinite(Number(text))
    texts[Number(point.attributes["idx"])] = isNumber ? exactNumber(Number(text), pattern, { isFrom1904 }) : text
  }
  return texts
}
