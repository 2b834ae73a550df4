/*
 * Checks that a repair removes only the invalid parts of a summary and that a valid message isn't
 * copied.
 */
import { expect, test } from "vitest"
import type { UserMessage } from "#common/records/message.ts"
import { repairMessage } from "#renderer/sync/read/well-formed.ts"
import { userMessage } from "#renderer/test/records.ts"

/**
 * Without a status the diff is valid, so each altered copy below fails for its own reason.
 */
const diff = { file: "论文.tex", patch: "", additions: 1, deletions: 0 }
const withSummary = (summary: unknown) => ({ ...userMessage("m", 1), summary }) as UserMessage

test.for([
  ["a text", undefined],
  [
    { title: 3, body: "正文" },
    { body: "正文", diffs: [] }
  ],
  [{ diffs: [diff, { ...diff, status: "moved" }, { file: "a" }, null] }, { diffs: [diff] }]
])("the invalid summary %j is repaired", ([given, mended]) => {
  expect(repairMessage(withSummary(given)).summary).toEqual(mended)
})

test("a valid message is returned as the same object", () => {
  const sound = withSummary({ title: "标题", diffs: [diff] })
  // `toEqual` would also accept a copy, so identity needs `toBe`.
  expect(repairMessage(sound)).toBe(sound)
})
