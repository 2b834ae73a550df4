/*
 * Tests the change bars, the check of diff records, and the patch functions that rebuild texts,
 * cut a patch short or complete it with the present file. The patches are built from a common
 * header and small hunks, so that each case differs in one respect, such as its start line or a
 * missing final newline.
 */
import { expect, test } from "vitest"
import { changeBars } from "#renderer/content/diff/counts.ts"
import { completePatchContents, fileDiffFromPatch, fileDiffWithin, patchHead } from "#renderer/content/diff/patch.ts"
import { diff } from "#renderer/content/diff/record.ts"

test.for([
  [0, 0, "nnnnn"],
  [3, 1, "adnnn"],
  [7, 0, "aannn"],
  [19, 0, "aaaan"],
  [20, 0, "aaaaa"],
  [10, 10, "aaddn"],
  [30, 10, "aaadn"],
  [100, 1, "aaaad"],
  [1, 19, "adddd"],
  [15, 2, "aaadn"]
] as const)("the bars for +%i -%i", ([additions, deletions, bars]) => {
  // The two counts come in separate records, so their adding up is tested too.
  expect(
    changeBars([{ additions }, { deletions }])
      .map((bar) => bar[0])
      .join("")
  ).toBe(bars)
})

test("a diff record is checked field by field", () => {
  // Each change overrides one valid record: an undefined patch passes, but null, an unknown status
  // or a number given as a string doesn't.
  const changes = [{}, { status: "added", patch: undefined }, { status: "moved" }, { patch: null }, { additions: "1" }]
  const checked = changes.map((change) => diff({ file: "a", additions: 1, deletions: 0, ...change }))
  expect(checked).toEqual([true, true, false, false, false])
})

const header = "diff --git a/a.md b/a.md\n--- a/a.md\n+++ b/a.md\n"
const hunk = "@@ -1,2 +1,2 @@\n-甲\n+乙\n 丙\n"

test.for([
  [header + hunk, { before: "甲\n丙\n", after: "乙\n丙\n" }],
  [`--- a.md\t\n+++ a.md\t\n${hunk}\\ No newline at end of file\n`, { before: "甲\n丙", after: "乙\n丙" }],
  [`${header}@@ -0,0 +1 @@\n+甲\n`, { before: "", after: "甲\n" }],
  [`${header}@@ -5,2 +5,2 @@\n-甲\n+乙\n 丙\n`, undefined],
  [`${header}${hunk}@@ -9 +9 @@\n-丁\n+戊\n`, undefined],
  [hunk, undefined]
] as const)("the old and the new text of %j", ([patch, texts]) => {
  expect(completePatchContents(patch)).toEqual(texts)
})

test("a patch holds the whole file unless it has no header or was made with limited context", () => {
  expect(fileDiffFromPatch("a.md", header + hunk).isPartial).toBe(false)
  expect(fileDiffFromPatch("a.md", header + hunk, { partial: true }).isPartial).toBe(true)
  expect(fileDiffFromPatch("论文.md", hunk)).toMatchObject({ name: "论文.md", isPartial: true, hunks: [{}] })
  const unreadable = fileDiffFromPatch("a.md", "不是补丁")
  expect(unreadable).toMatchObject({ name: "a.md", hunks: [] })
  // The very same object comes back, so even an unreadable patch is parsed only once while it is
  // cached.
  expect(fileDiffFromPatch("a.md", "不是补丁")).toBe(unreadable)
})

// The cut hunk's header is counted anew: after 5 lines only the removal is left, hence 1,1 and
// 1,0. With 8, the last line would be a bare hunk header, which is dropped.
test.for([
  [5, "@@ -1,1 +1,0 @@\n-甲\n"],
  [6, "@@ -1,1 +1,1 @@\n-甲\n+乙\n"],
  [8, hunk],
  [9, `${hunk}@@ -9,0 +9,1 @@ 节\n+丁\n`],
  [11, `${hunk}@@ -9 +9,2 @@ 节\n+丁\n 戊\n`]
] as const)("the first %i lines of a patch are a valid patch", ([count, head]) => {
  expect(patchHead(`${header}${hunk}@@ -9 +9,2 @@ 节\n+丁\n 戊\n`, count)).toBe(header + head)
})

const changeOfLine2 = `${header}@@ -1,3 +1,3 @@\n 一\n-二\n+贰\n 三\n`

// Unchanged lines keep the file's own line endings, while a restored line has the patch's. A
// shifted or shorter text doesn't fit and gives undefined.
test.for([
  [changeOfLine2, "一\n贰\n三\n四\n五", "一\n二\n三\n四\n五"],
  [changeOfLine2, "一\r\n贰\r\n三\r\n四\r\n", "一\r\n二\n三\r\n四\r\n"],
  [`${header}@@ -2,2 +2 @@\n 二\n-三\n\\ No newline at end of file\n`, "一\n二\n", "一\n二\n三"],
  [`${header}@@ -1,2 +0,0 @@\n-一\n-二\n`, "", "一\n二\n"],
  [changeOfLine2, "零\n一\n贰\n三\n", undefined],
  [changeOfLine2, "一\n贰\n", undefined]
] as const)("the patch %j is completed with the text %j", ([patch, after, before]) => {
  expect(fileDiffWithin("a.md", patch, after)?.deletionLines.join("")).toBe(before)
})
