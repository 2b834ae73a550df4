// Reads TeX's codes from the names of characters in fonts whose characters are drawings.

import type { Font, Glyph } from "#common/document/pdf/operators.ts"

/** TeX's programs name the characters by their codes: "a99", "99", or "CR" in base 36, where "A0" is the first. */
const CODES: readonly [name: RegExp, codeOf: (name: string) => number][] = [
  [/^a\d{1,3}$/, (name) => Number(name.slice(1))],
  [/^\d{1,3}$/, Number],
  [/^[A-H][\dA-Z]$/, (name) => Number.parseInt(name, 36) - Number.parseInt("A0", 36)]
]

/** Such as "minus" and "five", which pdf.js understands. */
const PLAIN_NAME = /^[a-z]{3,}$/i

/** Whether the names of a font say what its characters are, so that its codes don't matter. */
const hasPlainNames = ({ differences }: Font) =>
  [...(differences?.values() ?? [])].some((name) => PLAIN_NAME.test(name))

/** Returns undefined for a character with a name of its own, or if the PDF declares what it is. */
export function texCodeOf(font: Font, { operatorListId: name = "", originalCharCode, unicode }: Glyph) {
  const [pattern, codeOf] = CODES.find(([each]) => each.test(name)) ?? []
  if (!codeOf || hasPlainNames(font)) return undefined
  // Other programs count the characters, and declare them.
  const isDeclared = pattern === CODES[1]![0] && unicode !== String.fromCharCode(originalCharCode)
  return isDeclared ? undefined : codeOf(name)
}
