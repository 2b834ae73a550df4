// Reads the LaTeX commands in a regular expression as they are written. Models often forget the second backslash, and
// "\section" matches a blank before "ection".

import { escapePattern } from "#common/escape-pattern.ts"

/**
 * Returns the patterns to try before this one: its exact text, then the expression with its commands and braces escaped.
 * There are none if no single backslash stands before a word, other than in "\bword\b".
 */
export function literalPatterns(pattern: string): readonly string[] {
  const tokens: readonly string[] = pattern.match(/\\b[^\\]+\\b(?!\p{L})|\\(?=\p{L}{2})|\\.|[^\\]/gsu) ?? []
  if (!tokens.includes("\\")) return []
  const withCommands = tokens.map((token) => (/^[\\{}]$/.test(token) ? `\\${token}` : token)).join("")
  return [...new Set([escapePattern(pattern), withCommands])]
}
