import { assert, it } from "vitest"
import { describeNewerLines, hashLines, withNewerLines } from "#server/tool/file/newer-lines.ts"
import { newFile } from "#server/tool/file/text.ts"

/** Each letter is a line. */
const fileOf = (letters: string) => ({ text: letters.replace(/./g, "$&\n"), format: newFile })

it.each([
  ["a line that others have rewritten", "abcd", "aBcd", "aBcD", /: line 2 is different now/],
  ["its number after the edit", "abcd", "abCd", "xyzbCd", /: line 5 is different/],
  ["several places", "abcdefg", "aBcDEfg", "aBcDEfG", /: lines 2, 4 to 5 are different/],
  ["the lines around a deletion", "abcd", "acd", "acD", /: lines 1 to 2 are different/],
  ["nothing if the edit has replaced it", "abcd", "aBcd", "axcd", /^$/],
  ["nothing if only the model has changed the file", "abcd", "abcd", "aBcd", /^$/]
])("tells the model %s", (_, known, before, after, expected) => {
  const change = { path: "论文.md", before: fileOf(before), after: fileOf(after) }
  const version = { id: "1", lineHashes: hashLines(fileOf(known).text) }
  assert.match(describeNewerLines([withNewerLines(change, version, [{ first: 1 }])]), expected)
})
