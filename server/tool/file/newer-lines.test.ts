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

const [known, corrected] = ["纳入126例。结果较好。\n", "纳入132例。结果较好。\n"]

it.each([
  ["a correction beside the sentence that it has replaced", "结果较好。", "结果良好。", /: line 2 is different now/],
  ["one in a paragraph that it has split", "结果较好。", "\n结果良好。", /: lines 2 to 3 are different now/],
  ["nothing if it has quoted the corrected paragraph", "纳入132例。结果较好。", "纳入132例。结果良好。", /^$/]
])("tells the model of %s", (_, quoted, replacement, expected) => {
  const [before, after] = [corrected, corrected.replace(quoted, replacement)].map((text) => ({
    text: `# 方法\n${text}`,
    format: newFile
  }))
  const version = { id: "1", lineHashes: hashLines(`# 方法\n${known}`) }
  const change = withNewerLines({ path: "论文.md", before: before!, after: after!, quoted }, version, [{ first: 1 }])
  assert.match(describeNewerLines([change]), expected)
})
