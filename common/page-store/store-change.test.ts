/*
 * Checks the three-way merge of `applyStoreChange` on records, lists and nested values. Each row
 * gives the common base, this window's value, the stored value and the expected result, and every
 * merge is applied twice to show that repeating it is harmless.
 */
import { expect, test } from "vitest"
import { applyStoreChange } from "#common/page-store/store-change.ts"

const a = { id: "a" }
const b = { id: "b" }
const c = { id: "c" }
/**
 * Identified in a list by its `url`, so entries with different passwords are still merged as one
 * server.
 */
const server = (password: string, more = {}) => ({ http: { url: "http://s", password }, ...more })

// Unless this window has reordered a list, the stored order leads. Its new items go behind the
// item they followed, or to the end if they were appended: `[a, b]` and `[a, c]` give `[a, c, b]`.
test.each<[string, base: unknown, mine: unknown, theirs: unknown, merged: unknown]>([
  ["different keys", { x: 1, y: 1 }, { x: 2, y: 1 }, { x: 1, y: 3 }, { x: 2, y: 3 }],
  ["the same key", { x: 1 }, { x: 2 }, { x: 3 }, { x: 2 }],
  ["removed keys", { x: 1, y: 1 }, { y: 1 }, { x: 1, z: null }, { z: null }],
  [
    "a list that both have begun",
    {},
    { local: [{ worktree: "/b" }] },
    { local: [{ worktree: "/a" }] },
    { local: [{ worktree: "/a" }, { worktree: "/b" }] }
  ],
  ["both append", [a], [a, b], [a, c], [a, c, b]],
  ["both prepend", [a], [b, a], [c, a], [b, c, a]],
  ["an item that they removed", [a, b], [a, b, c], [b], [b, c]],
  ["my order", [a, b], [b, a], [a, b, c], [b, a, c]],
  ["their order", [a, b], [{ ...a, n: 1 }, b], [b, a], [b, { ...a, n: 1 }]],
  [
    "two fields of one server",
    [server("1")],
    [server("1", { name: "实验室" })],
    [server("2")],
    [server("2", { name: "实验室" })]
  ],
  [
    "a comment whose lines have moved while its file is edited",
    [{ commentID: "c", line: 12 }],
    [{ commentID: "c", line: 17 }],
    [{ commentID: "c", line: 22 }],
    [{ commentID: "c", line: 17 }]
  ],
  ["texts, also equal ones", ["x"], ["x", "x"], ["y", "x"], ["y", "x", "x"]],
  [
    "an edit of what they removed keeps it whole",
    { s: { x: 1, y: 1 } },
    { s: { x: 2, y: 1 } },
    {},
    { s: { x: 2, y: 1 } }
  ]
])("%s", (_, base, mine, theirs, merged) => {
  const change = { base: JSON.stringify(base), next: JSON.stringify(mine) }
  const once = applyStoreChange(JSON.stringify(theirs), change)
  // Compared as values here, but as text below, where even the order of keys must stay the same.
  expect(JSON.parse(once)).toEqual(merged)
  // A write whose answer was lost is sent again, and must change nothing.
  expect(applyStoreChange(once, change)).toBe(once)
})

// Text that can't be parsed offers nothing to merge, so the new text is taken whole. `__proto__`
// must come out as an ordinary key.
test("a truncated text is replaced, and a key can't change a prototype", () => {
  expect(applyStoreChange('{"x":', { base: "{}", next: '{"x":1}' })).toBe('{"x":1}')
  expect(applyStoreChange('{"x":1}', { base: "{}", next: '{"__proto__":{"y":1}}' })).toBe('{"x":1,"__proto__":{"y":1}}')
})
