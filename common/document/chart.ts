// Writes the numbers of a chart as a table, which has a row for each series.

import { exactNumber } from "#common/document/cell-number.ts"
import { textIn } from "#common/document/office-text.ts"
import { child, children, isTrue, type XmlElement } from "#common/document/xml.ts"

interface Series {
  name: string | undefined
  categories: string[]
  values: string[]
}

/** A sheet has no more rows. A damaged file can name any number. */
const MAX_POINTS = 1_048_576

export function chartText(root: XmlElement | undefined) {
  const chart = child(root, "chart")
  const plot = child(chart, "plotArea")
  // Their titles name the units.
  const axes = plot?.children.map(titleOf).filter(Boolean) ?? []
  const rows = [`[Chart] ${titleOf(chart)}`.trim(), ...(axes.length > 0 ? [`Axes: ${axes.join("; ")}`] : [])]
  const data = child(root, "chartData")
  let lastHeader = ""
  for (const { name, categories, values } of data ? newSeries(plot, data) : series(root, plot)) {
    const header = ["", ...categories].join("\t")
    if (header !== lastHeader) rows.push(header)
    lastHeader = header
    rows.push([name, ...values].join("\t"))
  }
  return `${rows.join("\n")}\n`
}

/** A title is a text of its own, or that of a cell. */
function titleOf(element: XmlElement | undefined) {
  const text = child(child(element, "title"), "tx")
  const title = textIn(text).trim() || valueIn(text) || points(text, false)[0]
  return title?.replace(/\s+/g, " ") ?? ""
}

function series(root: XmlElement | undefined, plot: XmlElement | undefined): Series[] {
  const isFrom1904 = isTrue(child(root, "date1904")?.attributes["val"])
  return (plot?.children.flatMap((group) => children(group, "ser")) ?? []).map((each) => {
    const pointsOf = (...names: string[]) => points(names.map((name) => child(each, name)).find(Boolean), isFrom1904)
    return {
      name: child(child(each, "tx"), "v")?.text ?? pointsOf("tx")[0],
      categories: pointsOf("cat", "xVal"),
      values: pointsOf("val", "yVal")
    }
  })
}

/** Box plots, histograms and other charts since Office 2016 have another format. */
function newSeries(plot: XmlElement | undefined, data: XmlElement): Series[] {
  return children(child(plot, "plotAreaRegion"), "series").map((each) => {
    const id = child(each, "dataId")?.attributes["val"]
    const own = children(data, "data").find(({ attributes }) => attributes["id"] === id)
    const pointsOf = (name: string) => children(child(child(own, name), "lvl"), "pt").map(({ text }) => text)
    return { name: valueIn(child(each, "tx")), categories: pointsOf("strDim"), values: pointsOf("numDim") }
  })
}

const valueIn = (text: XmlElement | undefined) => child(child(text, "txData"), "v")?.text

/** Programs leave out the points without a value. */
function points(data: XmlElement | undefined, isFrom1904: boolean) {
  const [source] = data?.children ?? []
  const cache = source?.children.find(({ name }) => name.endsWith("Cache")) ?? source
  const pattern = child(cache, "formatCode")?.text || "General"
  const texts: string[] = []
  for (const point of children(child(cache, "lvl") ?? cache, "pt")) {
    const index = Number(point.attributes["idx"])
    if (index > MAX_POINTS) continue
    const text = child(point, "v")?.text ?? ""
    const isNumber = cache?.name.startsWith("num") && Number.isFinite(Number(text))
    texts[index] = isNumber ? exactNumber(Number(text), pattern, { isFrom1904 }) : text
  }
  return texts
}
