// Runs the same scripts in the interpreter and in JavaScript itself, and compares the results.

import { runInThisContext } from "node:vm"
import { expect, it } from "vitest"
import { copyIn, copyOut } from "#server/codemode/boundary.ts"
import { generatedScript } from "#test/generated-script.ts"
import { runScript } from "#test/script.ts"

/**
 * Gives the reference result. Any error, whether from parsing, running or copying the result,
 * becomes the same "fails" that `ourResult` uses.
 */
function realResult(code: string) {
  try {
    // The function around the code makes a top-level `return` legal and keeps declarations out of
    // the shared global scope. The line break before the closing brace keeps a comment at the end
    // of a script from swallowing it. Running in this context means that dates, maps and errors
    // belong to the same classes that the test process uses, and the copies in and out bring the
    // result into the plain form that can be compared with a script's value.
    return { value: copyOut(copyIn(runInThisContext(`(() => {\n${code}\n})`)(), "Result"), true) }
  } catch {
    // Error messages are left out on purpose of the comparison: the interpreter words its own,
    // such as "Unknown identifier 'nope'.", so just the fact of failing can agree.
    return "fails"
  }
}
function ourResult(code: string) {
  // The error is looked at first, so a failed run can't be mistaken for one that returned
  // undefined.
  const { value, error } = runScript(code)
  return error ? "fails" : { value }
}

// Rows need an explicit `return`, because the function around the JavaScript version doesn't give
// back its last expression. Two traces: `a` goes from null to 5, stays 5 at `||=`, becomes 7, then
// 49, and the shift halves it to 24. In the `splice` row, the list is ['x', 4, 5, 4, 5] before the
// `return`; `pop` and `shift` then change the same array that is already the first item, so it is
// returned as [4, 5, 4]. From `const x = 1; x = 2` on, the rows fail on both sides.
it.each([
  "let [a, , b = 3, ...c] = [1, 2, undefined, 4, 5]; return [a, b, c]",
  "const { a: { b = 'x' } = {}, ...rest } = { c: 1, d: [2] }; return [b, rest]",
  "const f = (n) => n < 2 ? n : f(n - 1) + f(n - 2); return f(15)",
  "return [1, 2, 3, 4].reduce((groups, n) => { (groups[n % 2 ? 'odd' : 'even'] ??= []).push(n); return groups }, {})",
  "const words = {}; for (const w of 'b a b c a b'.split(' ')) words[w] = (words[w] || 0) + 1; return words",
  "const fs = []; for (let i = 0; i < 3; i++) fs.push(() => i); return fs.map((f) => f())",
  "const fs = []; for (var i = 0; i < 3; i++) fs.push(() => i); return fs.map((f) => f())",
  "let n = 0; do { n += 2; if (n === 4) continue; if (n > 7) break } while (true); return n",
  "const seen = []; for (const key in { b: 1, 2: 1, a: 1, 1: 1 }) seen.push(key); return seen",
  "const seen = []; for (const key in ['x', 'y']) seen.push(key, typeof key); return seen",
  "switch (3) { case 1: return 1; default: let x = 5; case 2: return x }",
  "try { try { throw new TypeError('a') } finally { const x = 1 } } catch (e) { return [e.message, e instanceof TypeError, e.name] }",
  "const f = () => { try { return 1 } finally { return 2 } }; return f()",
  "const f = (a, b = a + 1, ...more) => [a, b, more]; return [f(1), f(1, undefined, 3), f(...[1, 2, 3, 4])]",
  "return hoisted(); function hoisted() { return typeof missing }",
  "const o = { n: 1, get: () => 2, ['k' + 1]: null }; return [o?.n, o?.x?.y.z, o.get?.(), o.none?.(1), o.k1 ?? 'none']",
  "const groups = { a: { n: 1 } }; for (const group of Object.values(groups)) group.n++; return groups",
  "const a = [1, 2, 3, 4, 5]; const cut = a.splice(1, 2, 'x'); a.unshift(0); a.copyWithin(0, 2); return [a, cut, a.pop(), a.shift()]",
  "return [[3, [4, [5]]].flat(), [[1, 2], [3]].flat(9), [1, 2, 3].lastIndexOf(3), [1, 2, 3].at(-1), [1, 2].fill(0, 1)]",
  "return [1, 2, 3, 4].findLast((n) => n % 2 === 1) + [5, 6].reduceRight((all, n) => all + n, '')",
  "return ['é', 'z', 'a', 'Z'].toSorted().concat([10, 9, 1].toSorted())",
  "return ['  a b ', 'ß', 'İ'].map((s) => [s.trimEnd(), s.toUpperCase(), s.toLowerCase().length, s.normalize('NFD').length])",
  "return 'a1b22c'.match(/\\d+/g).concat('x'.match(/y/) === null, [...'a1b2'.matchAll(/[a-z](\\d)/g)].map((m) => m[1]))",
  "const m = /(?<year>\\d{4})-(?<month>\\d\\d)/.exec('on 2026-12'); return [m[0], m.index, m.groups.year, m.groups.month]",
  "const r = /a/g; return [r.test('aa'), r.test('aa'), r.test('aa'), r.lastIndex]",
  "return 'a-b-c'.replace('-', '$&$&').replace(/(b)-(c)/, '$2$1').replaceAll('-', (m, at) => at) + 'a.b'.split('.', 1)",
  "return '2026年12月'.replace(/(\\d+)年(\\d+)月/, (all, year, month) => `${year}/${month}`)",
  "return ['abc'.substr, 'abc'[1], 'abc'['length'], 'a,b,c'.split(','), '𝒳'.codePointAt(0), [...'a𝒳'], 'abc'.search('c')].slice(1)",
  "return [0.1 + 0.2, 1 / 3, 1e21 + '', 123.456.toFixed(1), 255..toString(16), 0.000001234.toExponential(2), 5..toPrecision(3)]",
  "return [7 % -3, -7 % 3, 2 ** -1, 5 / 0, 0 / 0, 1 << 33, -1 >>> 28, ~~3.7, +'0x1f', +' 12 ', +'1 2', -'3']",
  "return [null == undefined, null == 0, '' == 0, NaN == NaN, [2] == 2, '1' === 1, null >= 0, undefined < 1, 'b' > 'a', '10' < '9']",
  "return [parseInt('12px'), parseInt('z', 36), parseFloat('.5.5'), Number(''), Number('1e3'), Number(null), Number([]), Number([7])]",
  "const d = new Date(Date.UTC(2024, 1, 29, 12)); return [d.toISOString(), d.getUTCDay(), d - new Date(0), d > new Date(0), d.toJSON()]",
  "const d = new Date(2024, 0, 31, 5, 6, 7); return [d.getMonth(), d.getDate(), d.getHours(), d.getDay(), new Date('nonsense').getTime()]",
  "const m = new Map([['a', 1], [NaN, 2]]); m.set('b', 3).delete('a'); return [m.size, m.get(NaN), [...m.keys()], [...m], m.has('a')]",
  "const s = new Set('hello'); s.add('h').add('!'); const seen = []; s.forEach((v, k) => seen.push(v + k)); return [[...s], s.size, seen]",
  "const p = new URLSearchParams('?a=1&a=2&c=论文'); p.append('b', 'x y'); p.delete('a', '2'); return [p.toString(), p.getAll('a'), p.get('z'), [...p]]",
  "const u = new URL('../x?q=1#h', 'https://a.b:8080/c/d/'); u.pathname = '/论文'; return [u.href, u.origin, u.host, u.search, URL.canParse('x')]",
  "return [encodeURIComponent('a b&论'), decodeURIComponent('%E8%AE%BA'), encodeURI('/a b?c=论')]",
  "return JSON.stringify({ a: [1, undefined, null], b: undefined, d: new Date(0), m: new Map([[1, 2]]), n: 'x\\n' }, null, 2)",
  'return JSON.parse(\'[1, {"a": {"b": null}}, "\\\\u8bba"]\')',
  "return [Object.entries({ b: 1, 1: 2 }), Object.fromEntries([['x', 1], ['x', 2]]), Object.assign({}, { a: 1 }, null, { a: 2 }), Object.hasOwn({ a: 1 }, 'a')]",
  "let log = ''; const f = (x) => { log += x; return x }; f(0) && f(1); f(2) || f(3); f(null) ?? f(4); return log",
  "let x = 1; { let x = 2; x++ } const y = x++ + ++x; return [x, y]",
  "let a = null; a ??= 5; a ||= 6; a &&= 7; a **= 2; a >>= 1; return a",
  "const add = (a) => (b) => a + b; return [1, 2].map(add(10))",
  "if (true) { function inner() { return 1 } return inner() }",
  "const x = 1; x = 2",
  "return undeclared",
  "return null.x",
  "const f = (a = b, b = 1) => a; return f()",
  "return [].reduce((a, b) => a)",
  "return JSON.parse('{')",
  "return new RegExp('(')",
  "throw { code: 1 }"
])("gives the same result as JavaScript: %s", (code) => expect(ourResult(code)).toEqual(realResult(code)))

// Goes beyond the handwritten rows with scripts made from a number.
it("gives the same results as JavaScript for generated scripts", () => {
  // The fixed seeds 0 to 59 make each run of the test cover the same range.
  const seeds = Array.from({ length: 60 }, (_, seed) => seed)
  // Comparing as JSON makes the order of object keys count, which `toEqual` ignores. It also keeps
  // the outcomes apart: a failure is the string "fails", a value is an object.
  const differs = (code: string) => JSON.stringify(ourResult(code)) !== JSON.stringify(realResult(code))
  // Collecting the seeds that differ, and expecting none, makes a failed test list every such seed
  // at once instead of stopping at the first.
  expect(seeds.filter((seed) => differs(generatedScript(seed)))).toEqual([])
})
