/*
 * Checks that `marked` ignores accents in the text as well as in the phrase, yet shows the text's
 * own spelling.
 */
import { expect, test } from "vitest"
import { marked } from "#desktop/local/knowledge/search/marks.ts"

test.each([
  ["Noémie Noël", "noel", "Noémie <em>Noël</em>"],
  ["Jurgen Muller", "Müller", "Jurgen <em>Muller</em>"]
])("in %j, %j is highlighted in spite of different accents", (text, phrase, html) =>
  expect(marked(text, [phrase])).toBe(html)
)
