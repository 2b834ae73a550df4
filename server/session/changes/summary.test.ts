import { assert, it } from "@effect/vitest"
import { expect, test } from "vitest"
import type { StoredMessage } from "#common/records/message.ts"
import { patchesOf, withShortPatches } from "#server/session/changes/summary.ts"

it("the summary keeps short patches, and only the line counts of very long ones", () => {
  const diff = (file: string, length: number) => ({ file, additions: 1, deletions: 0, patch: "+".repeat(length) })
  const data = diff("data.csv", 999_990)
  const paper = diff("论文.tex", 11)
  const notes = diff("笔记.txt", 0)
  assert.deepStrictEqual(withShortPatches([data, paper, notes]), [{ ...data, patch: "" }, paper, notes])
  assert.deepStrictEqual(withShortPatches([data, notes]), [data, notes])
})

type Changes = readonly [sessionID: string, ...starts: number[]]

test.each<[title: string, messages: Changes[], order: number[]]>([
  [
    "a subagent's among those of its caller",
    [
      ["caller", 10, 40],
      ["subagent", 20],
      ["subagent", 30]
    ],
    [10, 20, 30, 40]
  ],
  [
    "two turns in their order, although the clock was put back",
    [
      ["caller", 90],
      ["caller", 10],
      ["caller", 20]
    ],
    [90, 10, 20]
  ]
])("patches are ordered: %s", (_, messages, order) => {
  const stored = messages.map(([sessionID, ...starts]) => ({
    info: { sessionID },
    parts: starts.map((start) => ({ type: "patch", time: { start, end: start } }))
  }))
  expect(patchesOf(stored as unknown as StoredMessage[]).map(({ time }) => time?.start)).toEqual(order)
})
