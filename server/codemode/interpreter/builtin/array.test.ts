/*
 * Runs short scripts and compares what comes out of them. The first table pairs a script with its
 * value, the second an expression with a part of its error message. Values are compared as they
 * leave the script, where undefined and NaN items have become null.
 */
import { expect, it } from "vitest"
import { runScript } from "#test/script.ts"

// Two rows need a trace. The comparator row sorts the halves `[4, 3]` and `[2, 1]` first, then
// merges `[3, 4]` with `[1, 2]`, which compares 3 with 1 and 3 with 2 and leaves nothing on the
// right. In the `splice` row, `a` goes from `[1]` to `[7, 1]` to `[8, 9, 7, 1]`; each `a` in the
// result shows the last state, because it is the same array.
it.each([
  [
    "const a = [10, 9, 1]; return [a.sort(), a.reverse(), a]",
    [
      [1, 10, 9],
      [1, 9, 10],
      [10, 9, 1]
    ]
  ],
  [
    "return [3, undefined, 1].sort((a, b) => { if (a === undefined || b === undefined) throw 1; return a - b })",
    [1, 3, null]
  ],
  ["return [2, 1, 3].sort((a, b) => a > b)", [1, 2, 3]],
  ["return [2, 1, 3].sort(() => NaN)", [2, 1, 3]],
  [
    "const seen = []; [4, 3, 2, 1].sort((a, b) => { seen.push([a, b]); return a - b }); return seen",
    [
      [4, 3],
      [2, 1],
      [3, 1],
      [3, 2]
    ]
  ],
  ["return [[null, undefined, 1].join('-'), [1, [2, 3]].join()]", ["--1", "1,2,3"]],
  ["return [[NaN].includes(NaN), [NaN].indexOf(NaN), [1, 2, 1].lastIndexOf(1), [5].at()]", [true, -1, 2, 5]],
  [
    "return [[1, 2].with(-1, 3), [1, [2, [3]]].flat(), [1, [2, [3]]].flat(Infinity), [1].concat([2], 3)]",
    [
      [1, 3],
      [1, 2, [3]],
      [1, 2, 3],
      [1, 2, 3]
    ]
  ],
  [
    "const a = [1, 2, 3]; return [a.splice(), a.splice(1), a, a.splice(0, 0, 7), a, a.unshift(8, 9), a]",
    [[], [2, 3], [8, 9, 7, 1], [], [8, 9, 7, 1], 4, [8, 9, 7, 1]]
  ],
  [
    "const a = [1, 2]; let n = 0; a.forEach((x, i, all) => { n++; a.push(x); all.push(x) }); return [n, a]",
    [2, [1, 2, 1, 2]]
  ],
  ["return [[1].reduce((a, b) => [a, b], undefined), [1, 2, 3].reduceRight((a, b) => a - b)]", [[null, 1], 0]],
  [
    "return [['1', '2', '3'].map(parseInt), ['a b'].map(encodeURIComponent), [0, 1].filter(Boolean)]",
    [[1, null, null], ["a%20b"], [1]]
  ],
  ["return [1, 2].filter((n) => tools.t.echo(false))", [1, 2]],
  [
    "return [[1, 2].flatMap((n) => [n, [n]]), [3, 4].findLast((n) => n > 2), [3].findLastIndex((n) => n > 3)]",
    [[1, [1], 2, [2]], 4, -1]
  ],
  [
    "return [Array.from({ length: 2, 0: 'a' }), Array.from('a𝒳'), Array.of(7), Array.isArray([])]",
    [["a", null], ["a", "𝒳"], [7], true]
  ],
  [
    "return Array.from([1, 2].entries(), )",
    [
      [0, 1],
      [1, 2]
    ]
  ]
])("%s", (code, expected) => {
  // Ignores other properties of the result, but the arrays in `value` must have the expected
  // length.
  expect(runScript(code)).toMatchObject({ value: expected })
})

it.each([
  ["[1].sort(Number)", "Array.sort expects an arrow function comparator."],
  ["[1].join(undefined)", "Array.join expects zero arguments or one string separator."],
  ["[].reduce((a) => a)", "Array.reduce of an empty array with no initial value."],
  ["[1].map(Math.abs)", "Array.map expects a function callback."],
  ["[1].with(1, 2)", "Array.with index is out of range."],
  ["[1].slice('1')", "Array.slice expects start to be a number."],
  ["[1].each(() => 1)", "Array method 'each' is not available in CodeMode."],
  ["Array.from([1], (n) => n)", "Array.from(...) does not support a map function in CodeMode"],
  ["Array.from({ length: 4294967295 })", "Array.from result exceeds the maximum size"]
])("%s: %s", (code, message) => {
  // Some rows hold only the start of the message. If a script succeeds, the message is undefined
  // and the test fails.
  expect(runScript(code).error?.message).toContain(message)
})
