/*
 * Checks how sources are recognized in a text, told apart from each other and turned into links.
 */
import { expect, test } from "vitest"
import { citationIdentity, citationMatches, citationURL } from "#renderer/content/citation/source.ts"
import { citationSource } from "#renderer/test/answer.ts"

/**
 * The address form, the capitals and the brackets within the DOI must all not hinder a match.
 */
const paper = citationSource({ identifier: "https://dx.doi.org/10.1234/Heat(5)", title: "Heat Blocks" })
/**
 * Nine characters, one fewer than a title needs to count as a name.
 */
const short = citationSource({ title: "九个字的标题不算数" })

test.for([
  ["(10.1234/HEAT(5)", true],
  ["见10.1234/heat(5)，其中", true],
  ["(see 10.1234/heat(5)).", true],
  ["10.1234/heat(5)7", false],
  ["in heat blocks", true],
  ["九个字的标题不算数", false]
] as const)("%s names the paper: %s", ([text, named]) => {
  expect(citationMatches(text, [short, paper])).toEqual(named ? [paper] : [])
})

test("one DOI is one work however it is written, and only web addresses are links", () => {
  expect(citationIdentity(citationSource({ identifier: "10.1234/heat(5)" }))).toBe(citationIdentity(paper))
  expect(citationIdentity(short)).not.toBe(citationIdentity(citationSource({})))
  // The scheme's case and outer blanks are normalized; "x" has no scheme and is no address.
  expect([" HTTPS://A.org", "javascript:1", "x"].map(citationURL)).toEqual(["https://a.org/", undefined, undefined])
})
