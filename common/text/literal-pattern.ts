// Reads the LaTeX code in a regular expression as it is written. Models often forget the second backslash, and "\section"
// matches a blank before "ection".

import { escapePattern } from "#common/text/escape-pattern.ts"

/**
 * Returns the patterns to try before this one: its exact text, then the expression with its commands and braces escaped.
 * There are none if no single backslash stands before a word, other than in "\bword\b", and no "^" or "$" as in "$x^2$".
 */
export function literalPatterns(pattern: string): readonly string[] {
  const tokens: readonly string[] = pattern.match(/\\b[^\\]+\\b(?!\p{L})|\\(?=\p{L}{2})|\\.|[^\\]/gsu) ?? []
  if (!tokens.includes("\\")) return hasInnerAnchor(pattern) ? [escapePattern(pattern)] : []
  const withCommands = tokens.map((token) => (/^[\\{}]$/.test(token) ? `\\${token}` : token)).join("")
  return [...new Set([escapePattern(pattern), withCommands])]
}

/** Whether a line would have to begin or end in the middle of a match. */
function hasInnerAnchor(pattern: string) {
  const signs = pattern.replace(/\\.|\[(?:\\.|[^\]])*\]/gs, "a").replace(/\(\?[^()]*?(?:\)|[:=!>])/g, "(")
  return /[^(|]\^|\$[^)|]/.test(signs)
}

/** Whether a match of the literal patterns shows that they were meant. In "\bword|other", the word "other" doesn't. */
export const isAsWritten = (match: string, pattern: string) => match.includes("\\") || match === pattern

/** Returns how a pattern was read, if it is one that can be read in two ways. */
export function describeReading(pattern: string, isLiteral: boolean) {
  if (literalPatterns(pattern).length === 0 || !pattern.includes("\\")) return ""
  return isLiteral
    ? "taking backslashes literally (the regular expression would be written like \\s(in))"
    : `taking it as a regular expression: no line has ${pattern} as it is written`
}
