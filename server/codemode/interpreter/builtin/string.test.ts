/*
 * Tests the string methods by running short scripts. The first test needs no written results: it
 * runs the same code in JavaScript and compares. The two tables after it hold expected values and
 * parts of error messages.
 */
import { expect, it } from "vitest"
import { runScript } from "#test/script.ts"

it("replaces text as JavaScript does", () => {
  // Includes a group that may take no part in the match, and expressions that match the empty
  // string.
  const patterns = ["'.'", "/(a)(?<n>b)?/", "/(a)(b)?/g", "/(?:)/g", "/$/", "/B/gi"]
  // Two-digit references matter here: with two captures, "$10" is the first capture followed by
  // "0", and "$01" is the first capture.
  const templates = ["[$&$1$2$3$10$01]", "$$$`$'", "$<n>$<m>", "$", "$0", "{}"]
  const cases = ["replace", "replaceAll"].flatMap((method) =>
    patterns.flatMap((pattern) =>
      templates.map((template) => `"xab.aB".${method}(${pattern}, ${JSON.stringify(template)})`)
    )
  )
  // Leaves out `replaceAll` with an expression that has no flags, where JavaScript throws instead
  // of returning a text.
  for (const code of cases.filter((code) => !/All\(\/.*\/,/.test(code)))
    expect([code, runScript(`return ${code}`).value]).toEqual([code, new Function(`return ${code}`)()])
})

// The second row checks that "$&" returned by a callback is inserted as it is, not expanded like a
// template.
it.each([
  [
    "return 'a1b2'.replace(/(?<x>[a-z])(\\d)/g, (...all) => JSON.stringify(all))",
    '["a1","a","1",0,"a1b2",{"x":"a"}]["b2","b","2",2,"a1b2",{"x":"b"}]'
  ],
  [
    "return ['a.b'.replace('.', () => '$&'), 'x'.replace('x', () => ({})), 'x'.replace('x', () => {})]",
    ["a$&b", "[object Object]", "undefined"]
  ],
  [
    "return ['a,b'.split(','), 'ab'.split(''), 'a1b'.split(/\\d/), 'a,b'.split(',', 1), 'ab'.split()]",
    [["a", "b"], ["a", "b"], ["a", "b"], ["a"], ["ab"]]
  ],
  [
    "return ['a1b2'.match(/\\d/g), 'ab'.match(/\\d/g), 'ab'.search('b'), 'a1b2'.matchAll('[a-z]').map((m) => m.index)]",
    [["1", "2"], null, 1, [0, 2]]
  ],
  [
    "return ['中文'.padStart(4, '-'), 'ab'.repeat(2), '１'.normalize('NFKC'), 'a'.localeCompare('b')]",
    ["--中文", "abab", "1", -1]
  ]
])("%s", (code, expected) => {
  expect(runScript(code)).toMatchObject({ value: expected })
})

// The last script loops forever by itself; it ends only because the length limit stops the
// doubling of `s`.
it.each([
  ["'a'.replaceAll(/a/, () => 1)", "write /a/g, or use String.replace to replace only the first match."],
  ["'a'.match(null)", "or a string pattern, not null."],
  ["'a'.match('(')", 'String.match received the string "(", which is not a valid regular expression pattern'],
  ["'a'.repeat(-1)", "String.repeat: Invalid count value: -1"],
  ["'a'.repeat(4e8)", "String.repeat result exceeds the maximum text length"],
  ["let s = 'ab'; while (true) s += s", "Binary expression result exceeds the maximum text length"]
])("%s: %s", (code, message) => {
  expect(runScript(code).error?.message).toContain(message)
})
