// Finds formulas between $…$, $$…$$, \(…\) and \[…\], and tells them from money and from escaped brackets.

export interface Formula {
  raw: string
  tex: string
  display: boolean
}

const inlinePattern =
  /^(?:\$\$((?:\\[^]|[^\\$`]|\$(?!\$))+?)\$\$|\\\[((?:\\[^]|[^\\`])+?)\\\]|\\\(((?:\\[^]|[^\\`])+?)\\\)|\$((?:\\.|[^\\$`\n])+)\$)/

/** `\[12\]` is a reference with escaped brackets, not a formula. */
export const referenceNumbers = /^[\d\s,，–-]+$/

/** Matches an incomplete formula, which can't be typeset. After a single "$" it must look like TeX: it may be money. */
export const unfinishedFormula =
  /^(?:\\$|\\\((?![^]*\\\))|\\\[(?![^]*\\\])|\$\$(?![^]*\$\$)|\$(?!\d)(?:[!-#%-~]*|[ -#%-~]*[\\^_=][^$\n]{0,200})$)/

/** Returns the formula at the start of the source. */
export function readFormula(source: string): Formula | undefined {
  const match = inlinePattern.exec(source)
  if (!match) return undefined
  const [raw, dollars, brackets, parentheses, dollar] = match
  if (brackets && referenceNumbers.test(brackets)) return undefined
  if (dollar && !isTeX(dollar, source.charAt(raw.length))) return undefined
  return { raw, tex: dollars ?? brackets ?? parentheses ?? dollar ?? "", display: Boolean(dollars ?? brackets) }
}

/** Calls `replace` with the source of each formula. */
export function replaceFormulas(
  text: string,
  replace: (raw: string) => string,
  read = (source: string) => readFormula(source)?.raw
) {
  const openers = /\$|\\[^]/g
  let result = ""
  let copied = 0
  for (let opener = openers.exec(text); opener; opener = openers.exec(text)) {
    const raw = read(text.slice(opener.index))
    if (!raw) continue
    result += text.slice(copied, opener.index) + replace(raw)
    openers.lastIndex = copied = opener.index + raw.length
  }
  return result + text.slice(copied)
}

/**
 * Replaces formulas, and an unfinished one at the end, by as many blanks, for a text that is shown before it is typeset.
 * Line breaks stay.
 */
export const blankFormulas = (text: string) =>
  replaceFormulas(
    text,
    (raw) => raw.replaceAll(/[^\n]/g, "\u2004"),
    (source) => readFormula(source)?.raw ?? (unfinishedFormula.test(source) ? source : undefined)
  )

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
