// Writes the formulas of web pages in LaTeX.

import { baseOf, setLimit } from "#common/document/formula/formula.ts"
import { symbolsOf } from "#common/document/formula/symbols.ts"
import { lower, raise } from "#common/document/raised.ts"

export interface MathElement {
  readonly localName: string
  readonly textContent: string | null
  readonly children: ArrayLike<MathElement>
  getAttribute(name: string): string | null
}

/** Takes the LaTeX from which the page has made the formula, or converts its MathML. */
export const mathToLatex = (math: MathElement) =>
  quoteFormula(math.getAttribute("alttext") ?? math.getAttribute("data-latex") ?? toLatex(math))

/** A bar would end the cell of a Markdown table. */
export function quoteFormula(latex: string) {
  const [, styled] = /^\{\\(?:display|text|script)style\b(.*)\}$/s.exec(latex.trim()) ?? []
  const line = (styled ?? latex)
    .replace(/(?<!\\)%\s*\n/g, "")
    .replace(/\\?\|/g, (bar) => (bar === "|" ? "\\vert " : "\\Vert "))
    .replace(/\s+/g, " ")
    .trim()
  return line && `$${line}$`
}

/** How the elements of MathML are written whose children have a meaning by their position. */
const STRUCTURES: Partial<Record<string, (parts: readonly string[], element: MathElement) => string>> = {
  msup: ([base = "", above = ""]) => baseOf(base) + raise(above),
  msub: ([base = "", below = ""]) => baseOf(base) + lower(below),
  msubsup: ([base = "", below = "", above = ""]) => baseOf(base) + lower(below) + raise(above),
  mover: ([base = "", above = ""]) => setLimit("over", above.trim(), base.trim()),
  munder: ([base = "", below = ""]) => setLimit("under", below.trim(), base.trim()),
  munderover: ([base = "", below = "", above = ""]) => base.trim() + lower(below) + raise(above),
  mfrac([above = "", below = ""], element) {
    const hasLine = !/^0(\D|$)/.test(element.getAttribute("linethickness") ?? "")
    return hasLine ? `\\frac{${above}}{${below}}` : `{${above} \\atop ${below}}`
  },
  msqrt: (parts) => `\\sqrt{${parts.join("")}}`,
  mroot: ([base, degree]) => `\\sqrt[${degree}]{${base}}`,
  mfenced: (parts, element) =>
    `${element.getAttribute("open") ?? "("}${parts.join(",")}${element.getAttribute("close") ?? ")"}`,
  mtable: (rows) => `\\begin{matrix}${rows.join(" \\\\ ")}\\end{matrix}`,
  mtr: (cells) => cells.join(" & "),
  mmultiscripts(parts, { children }) {
    const separator = Array.from(children).findIndex(({ localName }) => localName === "mprescripts")
    if (separator < 0) return writeWithScripts(parts)
    // The scripts before the base follow the others.
    return `{}${writeScripts(parts.slice(separator + 1))}${writeWithScripts(parts.slice(0, separator))}`
  }
}

const writeWithScripts = ([base = "", ...scripts]: readonly string[]) => base + writeScripts(scripts)

/** Indices and exponents alternate. */
const writeScripts = (scripts: readonly string[]) =>
  scripts.map((script, index) => (index % 2 === 0 ? lower(script) : raise(script))).join("")

function toLatex(element: MathElement): string {
  const { localName: name } = element
  const children = Array.from(element.children)
  const source = children.find((child) => child.getAttribute("encoding") === "application/x-tex")
  if (source) return source.textContent ?? ""
  if (/^(annotation|annotation-xml|mphantom)$/.test(name)) return ""
  if (children.length === 0) return leafToLatex(name, element.textContent ?? "")
  const parts = children.map(toLatex)
  return STRUCTURES[name]?.(parts, element) ?? parts.join("")
}

/** Writes the text of an element without children. MathML has invisible characters between a function and its argument. */
function leafToLatex(name: string, text: string) {
  if (name === "mspace") return "\\ "
  const letters = text.trim().replaceAll("\u2063", ",")
  const isWord = name === "mi" && letters.length > 1
  return symbolsOf(letters, { isText: name === "mtext", style: isWord ? "p" : undefined })
}
