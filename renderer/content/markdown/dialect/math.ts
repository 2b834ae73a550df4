// Parses formulas between $…$, $$…$$, \(…\) and \[…\], and tells them from money and from escaped brackets.

import { type MarkedExtension, Tokenizer } from "marked"

interface Formula {
  raw: string
  tex: string
  display: boolean
}

/** Replaces the "|" of a formula while a table's row is split into cells. */
export const CELL_BAR = "\uE002"

const inlinePattern =
  /^(?:\$\$((?:\\[^]|[^\\$`]|\$(?!\$))+?)\$\$|\\\[((?:\\[^]|[^\\`])+?)\\\]|\\\(((?:\\[^]|[^\\`])+?)\\\)|\$((?:\\.|[^\\$`\n])+)\$)/
const blockPattern = /^ {0,3}(?:\$\$((?:\\[^]|[^\\$`]|\$(?!\$))+)\$\$|\\\[((?:\\[^\]]|[^\\`])+)\\\])[ \t]*(?:\n|$)/

/** `\[12\]` is a reference with escaped brackets, not a formula. */
const referenceNumbers = /^[\d\s,，–-]+$/

export const math: MarkedExtension = {
  extensions: [
    {
      name: "blockMath",
      level: "block",
      start: nextBlockFormula,
      tokenizer: (source) => tokenOf("blockMath", readBlockFormula(source))
    },
    {
      name: "inlineMath",
      level: "inline",
      start: (source) => /\$|\\[([]/.exec(source)?.index,
      tokenizer: (source) => tokenOf("inlineMath", readFormula(source))
    }
  ],
  tokenizer: {
    // A line of "=" inside a formula doesn't make a heading.
    lheading(source) {
      const heading = Tokenizer.prototype.lheading.call(this, source)
      return heading && (nextBlockFormula(source) ?? Infinity) >= heading.raw.length ? heading : undefined
    },
    table(source) {
      const rows = this.rules.block.table.exec(source)?.[0]
      if (!rows) return undefined
      return Tokenizer.prototype.table.call(
        this,
        replaceFormulas(rows, (raw) => (raw.includes("\n") ? raw : raw.replaceAll("|", CELL_BAR)))
      )
    }
  }
}

/** Returns the formula at the start of the source. */
export function readFormula(source: string): Formula | undefined {
  const match = inlinePattern.exec(source)
  if (!match) return undefined
  const [raw, dollars, brackets, parentheses, dollar] = match
  if (brackets && referenceNumbers.test(brackets)) return undefined
  if (dollar && !isTeX(dollar, source.charAt(raw.length))) return undefined
  return { raw, tex: dollars ?? brackets ?? parentheses ?? dollar ?? "", display: Boolean(dollars ?? brackets) }
}

export function replaceFormulas(text: string, replace: (raw: string) => string) {
  const openers = /\$|\\[^]/g
  let result = ""
  let copied = 0
  for (let opener = openers.exec(text); opener; opener = openers.exec(text)) {
    const formula = readFormula(text.slice(opener.index))
    if (!formula) continue
    result += text.slice(copied, opener.index) + replace(formula.raw)
    openers.lastIndex = copied = opener.index + formula.raw.length
  }
  return result + text.slice(copied)
}

/** Whether the text between two single dollar signs is a formula. `next` is the character after the second one. */
function isTeX(content: string, next: string) {
  const hasMathSign = /[\\^_=<>+]/.test(content)
  const paddedStart = /^\s/.test(content)
  const paddedEnd = /\s$/.test(content)
  if (paddedStart || paddedEnd) return paddedStart && paddedEnd && (hasMathSign || /^\s[a-z]\s$/i.test(content))
  // Rejects $5-$6 and $HOME/$USER, but not $\pm$0.3.
  if (/\d/.test(next) && !content.startsWith("\\")) return false
  if (/\w/.test(next) && /[/:]$/.test(content)) return false
  return hasMathSign || !/[\p{Script=Han}，。；、]/u.test(content)
}

function readBlockFormula(source: string): Formula | undefined {
  const [raw, dollars, brackets] = blockPattern.exec(source) ?? []
  if (!raw || (brackets && referenceNumbers.test(brackets))) return undefined
  return { raw, tex: dollars ?? brackets ?? "", display: true }
}

/** Returns where a formula on lines of its own interrupts the paragraph at the start of the source. */
function nextBlockFormula(source: string) {
  const end = source.indexOf("\n\n")
  for (const { index } of (end < 0 ? source : source.slice(0, end)).matchAll(/\n {0,3}(?:\$\$|\\\[)/g)) {
    if (readBlockFormula(source.slice(index + 1))) return index + 1
  }
  return undefined
}

const tokenOf = (type: string, formula: Formula | undefined) => formula && { type, ...formula }
