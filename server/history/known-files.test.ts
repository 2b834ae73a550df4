import { assert, it } from "vitest"
import { missingLines } from "#server/history/known-files.ts"

it.each([
  ["nothing was read", [], 3, [{ first: 1, next: 4 }]],
  ["all was read at once", [{ first: 1 }], 3, []],
  ["the pages overlap, in any order", [{ first: 3 }, { first: 1, next: 4 }], 9, []],
  [
    "the pages end with the file",
    [
      { first: 1, next: 3 },
      { first: 3, next: 4 }
    ],
    3,
    []
  ],
  ["a line between them is missing", [{ first: 1, next: 3 }, { first: 4 }], 9, [{ first: 3, next: 4 }]],
  ["the end is missing", [{ first: 1, next: 3 }], 9, [{ first: 3, next: 10 }]],
  ["the size of the file is unknown", [{ first: 1, next: 3 }, { first: 3 }], Infinity, []]
])("finds the lines that a conversation lacks: %s", (_, known, count, missing) => {
  assert.deepStrictEqual(missingLines(known, count), missing)
})
