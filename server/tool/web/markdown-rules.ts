// Turndown's rules for what it would run together: raised characters, formulas and the cells of tables.

import type Turndown from "turndown"
import { mathToLatex, quoteFormula } from "#common/document/formula/math-ml.ts"
import { lower, raise } from "#common/document/raised.ts"
import { tableGrid } from "#common/document/web-table.ts"

/** The parts of the DOM that are used here. The server is compiled without its types. */
interface PageElement {
  readonly localName: string
  readonly textContent: string | null
  readonly children: ArrayLike<PageElement>
  getAttribute(name: string): string | null
  closest(selector: string): PageElement | null
  querySelector(selector: string): PageElement | null
  querySelectorAll(selector: string): ArrayLike<PageElement>
}

export function addMarkdownRules(converter: Turndown) {
  converter.addRule("raised", { filter: "sup", replacement: raise })
  converter.addRule("lowered", { filter: "sub", replacement: lower })
  addFormulaRules(converter)
  addTableRules(converter)
}

function addFormulaRules(converter: Turndown) {
  converter.addRule("formula", {
    filter: (node) => node.localName === "math",
    replacement: (_, node) => mathToLatex(node as PageElement)
  })
  converter.addRule("source of a formula", {
    filter: (node) => node.hasAttribute("data-tex") || node.getAttribute("type")?.startsWith("math/tex") === true,
    replacement: (_, node) => quoteFormula((node as PageElement).getAttribute("data-tex") ?? node.textContent ?? "")
  })
  // Sites that offer a formula to screen readers draw it a second time for everybody else.
  converter.addRule("drawn formula", {
    filter: (node) =>
      node.getAttribute("aria-hidden") === "true" && Boolean(node.previousElementSibling?.querySelector("math")),
    replacement: () => ""
  })
}

function addTableRules(converter: Turndown) {
  const texts = new WeakMap<PageElement, string>()

  converter.addRule("cell", {
    filter: ["td", "th", "caption"],
    replacement(content, node) {
      texts.set(node as PageElement, content.trim())
      return `\n\n${content}\n\n`
    }
  })

  converter.addRule("table", {
    filter: "table",
    replacement(content, node) {
      const table = node as PageElement
      const grid = tableGrid(table)
      if (grid === undefined) return `\n\n${content}\n\n`

      const textOf = (cell: PageElement) => (texts.get(cell) ?? "").replace(/\s*\n\s*/g, "<br>").replaceAll("|", "\\|")
      const rows = [...grid.values()]
      const cells = rows.map((row) => row.map((cell) => (typeof cell === "object" ? textOf(cell) : (cell ?? ""))))
      const [first, ...others] = rows[0]!.flatMap((cell) => (typeof cell === "object" ? cell.localName : []))
      const hasHeader = first !== "th" || others.length === 0 || others.includes("th")
      const caption = table.querySelector("caption")
      return `\n\n${caption ? `${texts.get(caption) ?? ""}\n\n` : ""}${toMarkdown(cells, hasHeader)}\n\n`
    }
  })
}

/** Leaves out empty rows and columns, which only make room between others. */
function toMarkdown(grid: readonly (readonly string[])[], hasHeader: boolean) {
  const isFilled = (text = "") => !["", "←", "↑"].includes(text)
  const width = Math.max(...grid.map((row) => row.length))
  const columns = Array.from({ length: width }, (_, column) => column).filter((column) =>
    grid.some((row) => isFilled(row[column]))
  )
  const pickColumns = (row: readonly string[]) => columns.map((column) => row[column] ?? "")
  const filled = grid.filter((row) => row.some(isFilled)).map(pickColumns)
  const [header = [], ...rest] = hasHeader ? filled : [pickColumns([]), ...filled]
  return [header, columns.map(() => "---"), ...rest].map((row) => `| ${row.join(" | ")} |`).join("\n")
}
