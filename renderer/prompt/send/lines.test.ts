import { expect, test, vi } from "vitest"
import { findSelectedLines } from "#renderer/prompt/send/lines.ts"
import type { ContextItemInput } from "#renderer/prompt/state/items.ts"
import { selectionFromLines } from "#renderer/prompt/state/parts.ts"
import { anchorLines } from "#renderer/state/file/anchor.ts"

const before = ["甲", "乙", "丙", "丁"]

function item(path: string, line: number): ContextItemInput {
  const range = { start: line, end: line }
  return { type: "file", path, selection: selectionFromLines(range), anchor: anchorLines(before, range) }
}

test("each file is read once, text that is gone or unreadable is quoted, and stored items without a text keep their lines", async () => {
  const read = vi.fn(async (path: string) => {
    if (path === "锁住.md") throw new Error("no")
    return "新\r\n甲\r\n乙\r\n改\r\n丁"
  })
  const { anchor: _, ...stored } = item("旧.md", 2)
  const found = await findSelectedLines([item("a.md", 2), item("a.md", 3), item("锁住.md", 1), stored], read)
  expect(found.map(({ selection, formerText }) => [selection?.startLine, formerText])).toEqual([
    [3, undefined],
    [4, "丙"],
    [undefined, "甲"],
    [2, undefined]
  ])
  expect(read.mock.calls).toEqual([["a.md"], ["锁住.md"]])
})
