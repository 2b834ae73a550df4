// Writes the formulas of web pages in LaTeX.

import { symbolsOf } from "#common/document/formula/symbols.ts"
import { lower, raise } from "#common/document/raised.ts"

interface MathElement {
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

type Write = (text: string) => string

/** How the children of an element of MathML are written, in their order. */
export const MATH_PARTS: Partial<Record<string, readonly Write[]>> = {
  msup: [String, raise],
  mover: [String, raise],
  msub: [String, lower],
  munder: [String, lower],
  msubsup: [String, lower, raise],
  munderover: [String, lower, raise],
  mfrac: [(text) => `\\frac{${text}}`, (text) => `{${text}}`]
}

function toLatex(element: MathElement): string {
  const { localName: name } = element
  const children = Array.from(element.children)
  const source = children.find((child) => child.getAttribute("encoding") === "application/x-tex")
  if (source) return source.textContent ?? ""
  if (/^(annotation|annotation-xml|mphantom)$/.test(name)) return ""
  if (children.length === 0) return leafToLatex(name, element.textContent ?? "")

  const parts = children.map((child, index) => (MATH_PARTS[name]?.[index] ?? String)(toLatex(child)))
  if (name === "msqrt") return `\\sqrt{${parts.join("")}}`
  if (name === "mroot") return `\\sqrt[${parts[1]}]{${parts[0]}}`
  if (name === "mfenced")
    return `${element.getAttribute("open") ?? "("}${parts.join(",")}${element.getAttribute("close") ?? ")"}`
  return parts.join(SEPARATORS[name] ?? "")
}

const SEPARATORS: Partial<Record<string, string>> = { mtable: " \\\\ ", mtr: " & ", mmultiscripts: " " }

/** Writes the text of an element without children. MathML has invisible characters between a function and its argument. */
export function leafToLatex(name: string, text: string) {
  const letters = text.trim().replaceAll("\u2063", ",")
  const isWord = name === "mi" && letters.length > 1
  return symbolsOf(letters, { isText: name === "mtext", style: isWord ? "p" : undefined })
}
