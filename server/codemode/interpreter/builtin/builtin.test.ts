// Tests the intended differences from JavaScript. "javascript.test.ts" checks that everything else is the same.

import { expect, it } from "vitest"
import { runScript } from "#test/script.ts"

/**
 * The text that time 0 has in every conversion to a string. Dates are always written in UTC, so
 * rows that use it pass in any time zone.
 */
const epoch = "1970-01-01T00:00:00.000Z"

// Each row pairs a script with the value that its run must return. Numbers that JSON can't hold
// leave the run as null, which is why NaN from `Math.abs()` and -Infinity from `Math.max()` both
// appear as null. In the `forEach` row the map starts with one entry, so the callback runs once:
// `n++` gives the key 0, `n` is then 1, and the map ends with two entries, whose keys are "a" and
// 0. If the loop saw new entries, it would add another one on every visit and never end.
it.each([
  [
    "const a = { x: 1 }; const b = Object.assign(a, { y: 2 }, null, new Map()); return [a, b]",
    [{ x: 1 }, { x: 1, y: 2 }]
  ],
  ["return [new Date(null), new Date(true), new Date(0) + '', new Date(new Date(0))]", [null, null, epoch, epoch]],
  [
    "return [new Date(NaN).toJSON(), JSON.stringify([new Date(NaN), NaN, new Map([[1, 2]])])]",
    [null, "[null,null,{}]"]
  ],
  [
    "return [String(), String([1, null, [2, 3]]), String({}), String(new Set()), `${new Date(0)}`]",
    ["undefined", "1,,2,3", "[object Object]", "[object Set]", epoch]
  ],
  [
    "return [parseInt(new Date(0), 16), ['1', '2', '3'].map(parseInt), Boolean(new Date(NaN))]",
    [1970, [1, null, null], true]
  ],
  ["return [Object.keys([5, 6]), Object.keys(new Map([[1, 2]])), Object.values(new Set([1]))]", [["0", "1"], [], []]],
  ["return [Math.max(), Math.abs(), 5..toPrecision()]", [null, null, "5"]],
  [
    "const m = new Map([['a', 1]]); let n = 0; m.forEach(() => { m.set(n++, n) }); return [n, m.size, m.keys().map(String)]",
    [1, 2, ["a", "0"]]
  ],
  [
    "return [[...new Set(new Set([1, 1]))], new Map(new Map([[1, 2]])).get(1), Object.fromEntries(new URLSearchParams('a=1&a=2'))]",
    [[1], 2, { a: "2" }]
  ],
  [
    "return [new URLSearchParams(null), new URLSearchParams({ b: [1, 2] }), new URLSearchParams(new Map([['k', 1]])), new URLSearchParams(new Date())].map(String)",
    ["null=", "b=1%2C2", "k=1", ""]
  ],
  [
    "return [new TypeError(42), Error('x'), new Error('y', missing())].map((e) => e.name + e.message)",
    ["TypeError42", "Errorx", "Errory"]
  ],
  [
    "return [URL.parse('x'), URL.canParse('/a', 'http://b'), new URL('http://b/论').toString()]",
    [null, true, "http://b/%E8%AE%BA"]
  ],
  ["const r = /a/gi; return [`${r}`, new RegExp(r, 'm').flags, new RegExp().source]", ["/a/gi", "m", "(?:)"]]
])("%s", (code, value) => expect(runScript(code)).toMatchObject({ value }))

// Each row pairs a piece of code that must throw with the start of its error message. Several rows
// depend on which check runs first. `String.raw('a')`, for example, is refused for its argument,
// before anyone looks at the method name. Others show that a bad argument fails even when there is
// nothing to process, as with `forEach` on an empty map.
it.each([
  ["Math.max(1, '2')", "Math.max expects number arguments."],
  ["Math.random()", "Math.random is not available in CodeMode."],
  ["Math.constructor('return process')()", "Property 'constructor' is not available in CodeMode."],
  ["Object.values([1])", "Object.values expects a data object."],
  ["Object.fromEntries([['constructor', 1]])", "Property 'constructor' is not available in CodeMode."],
  ["Object.keys({ f: () => 1 })", "Object.keys input must contain plain objects only."],
  ["JSON.stringify({}, ['a'])", "JSON.stringify replacers are not supported in CodeMode."],
  [
    `JSON.parse('{"__proto__": 1}')`,
    "JSON.parse received invalid JSON: JSON.parse result contains blocked property '__proto__'."
  ],
  ["1..toString(1)", "Number.toString radix must be between 2 and 36."],
  ["1..toFixed('2')", "Number.toFixed expects a number argument."],
  ["parseInt('1', '16')", "parseInt expects a numeric radix."],
  ["String.fromCharCode('72')", "String.fromCharCode expects number arguments."],
  ["String.raw('a')", "String.raw expects number arguments."],
  ["new Date(NaN).toISOString()", "Invalid time value."],
  ["new Date(0).setTime(1)", "Date method 'setTime' is not available in CodeMode."],
  ["new RegExp('a', 1)", 'RegExp flags must be a string of flag characters (e.g. "g", "gi"), not number.'],
  [
    "new RegExp('(flag', 'g')",
    'new RegExp(...) received "(flag", which is not a valid regular expression pattern (Unterminated group).'
  ],
  ["new RegExp('a', 'gg')", 'new RegExp(...) received invalid flags "gg" ('],
  ["new URL('x')", "new URL(...) received an invalid URL."],
  ["new URL('x', 'y')", "new URL(...) received an invalid URL or base URL."],
  ["new Map({})", "new Map(...) expects an array of [key, value] pairs, a Map, or no argument."],
  ["new Set(new Map())", "new Set(...) expects an array, Set, string, or no argument."],
  ["new URLSearchParams([['a']])", "new URLSearchParams(...) expects an array of [name, value] pairs."],
  ["new URLSearchParams().append('a')", "URLSearchParams.append requires 2 arguments."],
  ["new URLSearchParams().get()", "URLSearchParams.get requires 1 argument."],
  ["new Map().forEach(Math.max)", "Map.forEach expects a function callback."],
  ["encodeURIComponent('\\uD800')", "encodeURIComponent received malformed URI data: URI malformed"],
  ["new Promise(() => {})", "new Promise(...) is not supported in CodeMode;"],
  ["new Array(3)", "Syntax 'NewExpression' is not supported in CodeMode."],
  ["new tools.t.echo()", "Syntax 'NewExpression' is not supported in CodeMode."]
])("refuses %s", (code, message) => {
  // The script catches the error itself, so a row also proves that scripts can handle this error
  // with `try`. If the code doesn't throw, the script returns nothing, and the comparison below
  // fails because the text of that empty result matches no expected message.
  const caught = runScript(`try { ${code} } catch (error) { return error.message }`).value
  // Compares only as many characters as the expected message has. Rows can therefore leave out an
  // ending, such as the engine's own explanation after `invalid flags "gg" (`.
  expect(String(caught).slice(0, message.length)).toBe(message)
})
