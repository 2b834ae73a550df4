/*
 * Checks how an answer is copied as plain text: citations of a known source become numbers, while
 * unknown codes, web addresses and Markdown code stay as they are.
 */
import { expect, test } from "vitest"
import { withReferences } from "#renderer/content/citation/reference.ts"
import { citationSource } from "#renderer/test/answer.ts"

const cited = [citationSource({ cite: "a1b2c3", title: "热岛" })]

test.for([
  ["[see @a1b2c3 for maps]", "see [1] for maps"],
  ["[see @a1b2c3, pp. 3-5, and @li2020 for maps]", "see [1, pp. 3-5] and [@li2020, for maps]"],
  ["\\[@a1b2c3\\] https://a.test/@a1b2c3", "[1] https://a.test/@a1b2c3"],
  ["`[@a1b2c3]`、``a ` @a1b2c3``，见[@a1b2c3]", "`[@a1b2c3]`、``a ` @a1b2c3``，见[1]"],
  ["- ```md\n  [@a1b2c3]\n  ```\n见[@a1b2c3]", "- ```md\n  [@a1b2c3]\n  ```\n见[1]"],
  ["```a``` [@a1b2c3]\n\n~~~\n[@a1b2c3]", "```a``` [1]\n\n~~~\n[@a1b2c3]"],
  ["一个 ` 符号[@a1b2c3]\n\n又一个 ` 符号", "一个 ` 符号[1]\n\n又一个 ` 符号"]
] as const)("%j is copied as %j", ([text, copied]) => {
  // Every text has one citation of the known source outside of code, so the same list follows
  // each.
  expect(withReferences(text, cited)).toBe(`${copied}\n\n[1] 热岛`)
})
