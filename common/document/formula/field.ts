// Writes the formulas of older Word documents in LaTeX. They are fields with a language of their own: EQ \f(1,2).

import { toFormula } from "#common/document/formula/formula.ts"
import { symbolsOf } from "#common/document/formula/symbols.ts"
import { lower, raise } from "#common/document/raised.ts"

/** A construct with its options, such as "\b \lc\{ (". Its elements follow. */
const CONSTRUCT = /\\([abdfilorsx])((?:\s*\\[a-z]{2}(?:\\.|\s*\d+)?){0,9})\s*\(/iy
/** A letter behind a backslash is a construct, every other character stands for itself. */
const TEXT = /(?:\\[^a-z]|[^\\(),;])+/iuy
const CLOSING_BRACKETS: Record<string, string> = { "(": ")", "[": "]", "{": "}", "<": ">" }

/** By the letters of the language. */
const CONSTRUCTS: Record<string, (elements: readonly string[], options: string) => string> = {
  a(elements, options) {
    const columns = Number(/\\co\s*(\d+)/i.exec(options)?.[1] ?? 1)
    const cells = elements.map((element, index) => (index % columns === 0 ? " \\\\ " : " & ") + element)
    return `\\begin{matrix}${cells.join("").replace(" \\\\ ", "")}\\end{matrix}`
  },
  b(elements, options) {
    const bracketAt = (side: string) => new RegExp(String.raw`\\${side}\\(.)`, "i").exec(options)?.[1]
    const both = bracketAt("bc") ?? "("
    const [open, close] = /\\[lr]c/i.test(options)
      ? [bracketAt("lc") ?? ".", bracketAt("rc") ?? "."]
      : [both, CLOSING_BRACKETS[both] ?? both]
    return `\\left${open.replace("{", "\\{")}${elements.join(",")}\\right${close.replace("}", "\\}")}`
  },
  /** Only moves what follows. */
  d: () => "",
  f: ([above = "", below = ""]) => `\\frac{${above}}{${below}}`,
  i([from = "", to = "", content = ""], options) {
    const sign = /\\su/i.test(options) ? "sum" : /\\pr/i.test(options) ? "prod" : "int"
    return `\\${sign}${lower(from)}${raise(to)} ${content}`
  },
  l: (elements) => elements.join(","),
  o(elements, options) {
    const number = /\\ac/i.test(options) && elements[0] === "○" ? Number(elements[1]) : 0
    return number >= 1 && number <= 20 ? String.fromCodePoint("①".codePointAt(0)! + number - 1) : elements.join("")
  },
  r: ([first = "", second]) =>
    second === undefined ? `\\sqrt{${first}}` : `\\sqrt${first && `[${first}]`}{${second}}`,
  s: ([first = "", second = ""], options) => (/\\do/i.test(options) ? lower(first) : raise(first) + lower(second)),
  x([content = ""], options) {
    const command = /\\to/i.test(options) ? "overline" : /\\bo/i.test(options) ? "underline" : "boxed"
    return `\\${command}{${content}}`
  }
}

/** Returns undefined for the code of another field. */
export function readFormulaField(code: string) {
  const [, content] = /^\s*EQ\b(.*)$/is.exec(code) ?? []
  if (content === undefined) return undefined
  // Old versions wrote the pronunciation above Chinese characters like this.
  const [, characters] = (/\\\*\s*jc/i.test(content) && /,([^,()]*)\)\s*$/.exec(content)) || []
  if (characters !== undefined) return characters
  const latex = toLatex(content.replace(/\\\*\s*\S+/g, "").trim())
  return latex.includes("\\") ? toFormula(latex, "$") : latex
}

function toLatex(code: string) {
  // In languages that write 1,5 for one and a half.
  const separator = code.includes(";") ? ";" : ","
  let at = 0

  function match(pattern: RegExp) {
    pattern.lastIndex = at
    const found = pattern.exec(code)
    at += found?.[0].length ?? 0
    return found
  }

  /** Reads up to the closing parenthesis, or to the end. */
  function readElements() {
    const elements = [""]
    let depth = 0
    while (at < code.length) {
      const [, name, options = ""] = match(CONSTRUCT) ?? []
      const text = name ? undefined : match(TEXT)?.[0].replace(/\\(.)/gsu, "$1")
      const sign = name || text ? "" : code[at++]!
      if (sign === ")" && depth === 0) break
      if (sign === "(") depth++
      if (sign === ")") depth--
      if (sign === separator && depth === 0) elements.push("")
      else
        elements[elements.length - 1] += name
          ? CONSTRUCTS[name.toLowerCase()]!(readElements(), options)
          : symbolsOf(text ?? sign, { isText: false })
    }
    return elements.map((element) => element.trim())
  }

  const parts = []
  while (at < code.length) parts.push(readElements().join(separator))
  return parts.join(")")
}
