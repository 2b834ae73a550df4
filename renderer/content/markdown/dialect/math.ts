// Parses the formulas of a text, also in tables and on lines of their own.

import { type MarkedExtension, Tokenizer } from "marked"
import {
  type Formula,
  readFormula,
  referenceNumbers,
  replaceFormulas
} from "#renderer/content/markdown/dialect/formula.ts"

/** Replaces the "|" of a formula while a table's row is split into cells. */
export const CELL_BAR = "\uE002"

const blockPattern = /^ {0,3}(?:\$\$((?:\\[^]|[^\\$`]|\$(?!\$))+)\$\$|\\\[((?:\\[^\]]|[^\\`])+)\\\])[ \t]*(?:\n|$)/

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
