/*
 * Runs short scripts through `runScript` and compares the value, logs or error that come back.
 * Tables of a script and its expectation cover results, error messages, removed TypeScript types
 * and attempts to reach the host, and two single tests cover error positions. A script gives its
 * result through `return` or its last expression statement. A failure comes back in `error` and
 * isn't thrown, so the tests read it from the result.
 */
import { expect, it } from "vitest"
import { runScript } from "#test/script.ts"

// A missing value and NaN are expected as null, because results leave the script as plain data.
// `5; return` gives null and not 5, since a bare `return` has its own, undefined value. In the
// `??=` row, `o.b` is 1, so `||=` skips `nope`, which would fail if it were evaluated; then `&&=`
// stores 3, and `o.c += 1` adds 1 to undefined, which is NaN and so null. In the row with
// `n.push(x) < 3`, the first push returns 1, so the second one runs too and the list is [1, 1].
it.each([
  // The result is the returned value, otherwise that of the last expression statement, even in a nested block or
  // function.
  ["1; const x = 2", 1],
  ["if (true) { 7 }", 7],
  ["const list = []; const f = () => { list.push(3) }; const x = f()", 1],
  ["const x = 1", null],
  ["5; return", null],
  ["tools.t.echo(5)", 5],

  // Scopes and functions
  ["const fs = []; for (let i = 0; i < 3; i++) fs.push(() => i); return fs.map((f) => f())", [0, 1, 2]],
  ["const fs = []; for (var i = 0; i < 3; i++) fs.push(() => i); return fs.map((f) => f())", [3, 3, 3]],
  [
    "return even(4); function even(n) { return n === 0 || odd(n - 1) } function odd(n) { return n !== 0 && even(n - 1) }",
    true
  ],
  [
    "const f = ({ a, b: [, c = 5] = [], ...rest }, ...others) => [a, c, rest, others]; return f({ a: 1, d: 2 }, 3, 4)",
    [1, 5, { d: 2 }, [3, 4]]
  ],
  ["const f = async () => 5; return f() + 1", 6],
  ["const Math = 3; return Math", 3],
  [
    "let s = 0; outer(); return s; function outer() { for (const n of [1, 2, 3]) { if (n === 2) continue; s += n } }",
    4
  ],

  // Statements
  ["const n = []; for (const x of n.concat([1])) if (n.push(x) < 3) n.push(x); return n", [1, 1]],
  ["const list = [1]; for (const x of list) if (x < 4) list.push(x + 1); return list", [1, 2, 3, 4]],
  ["const a = []; a[5] = 1; const keys = []; for (const key in a) keys.push(key); return [a.length, keys]", [6, ["5"]]],
  ["let n = 0; for (const c of 'a𝒳') n++; return n", 2],
  ["const all = []; for (const [k, v] of new Map([[1, 2], [3, 4]])) all.push(k + v); return all", [3, 7]],
  ["const names = []; for (const name in tools) names.push(name); return names", ["t", "$codemode"]],
  ["switch (1) { case '1': return 'text'; default: return 'other'; case 2: return 2 }", "other"],
  [
    "const seen = []; switch (2) { case 1: seen.push(1); case 2: seen.push(2); case 3: seen.push(3); break; case 4: seen.push(4) } return seen",
    [2, 3]
  ],
  ["try { throw { code: 1 } } catch ({ code }) { return code } finally { 3 }", 1],
  ["const f = () => { try { throw 1 } finally { return 2 } }; return f()", 2],
  [
    "try { nope } catch (e) { return [e.message, e instanceof ReferenceError, e instanceof TypeError] }",
    ["Unknown identifier 'nope'.", true, false]
  ],
  ["try { label: 1 } catch (e) { return e.name }", "Error"],

  // Operators
  [
    "return ['5' == 5, [1, 2] == '1,2', [1] == [1], null == undefined, NaN === NaN, undefined === null]",
    [true, true, false, true, false, false]
  ],
  [
    "return [new Date(5) - new Date(2), '' + new Date(0), new Date(1) < new Date(2), new Date(1) == new Date(1)]",
    [3, "1970-01-01T00:00:00.000Z", true, false]
  ],
  ["return [1 in [5, 6], 'length' in [], 'a' in { a: undefined }, 'toString' in {}]", [true, true, true, false]],
  [
    "return [typeof tools, typeof tools.t, typeof Math, typeof Date, typeof nope, typeof null, typeof (() => 1)]",
    ["object", "function", "object", "function", "undefined", "object", "function"]
  ],
  [
    "return [new Date(0) instanceof Date, 5 instanceof Number, TypeError('x') instanceof Error, { name: 'Error' } instanceof Error]",
    [true, false, true, false]
  ],
  ["let x = '5'; const old = x++; return [old, x]", [5, 6]],
  ["const o = { a: null, b: 1 }; o.a ??= 2; o.b ||= nope; o.b &&= 3; o.c += 1; return o", { a: 2, b: 3, c: null }],
  [
    "const order = []; const note = (x) => { order.push(x); return x }; const o = {}; o[note('key')] = note('value'); return order",
    ["value", "key"]
  ],
  ["const u = undefined; return [u?.a.b.c(nope), u?.(nope), u?.[nope] ?? 1]", [null, null, 1]],
  ["return `${[1, [2, 3]]} ${new Map()} ${null} ${{}}`", "1,2,3 [object Map] null [object Object]"],
  ["return [...'a𝒳', ...new Set([1, 1, 2]), ...new Map([[3, 4]])]", ["a", "𝒳", 1, 2, [3, 4]]],
  [
    "return JSON.stringify({ ...null, ...new Map([[1, 2]]), b: 1, 2: 2, 1: 3, ...{ z: 4 }, ['y']: 5, b: 6 })",
    '{"1":3,"2":2,"b":6,"z":4,"y":5}'
  ],

  // Takes minutes if each of these comparisons reads the whole list.
  [
    "const all = Array.from('a'.repeat(1e5)).map((n) => [n]); const o = { all }; let n = 0; " +
      "for (const x of all) if (all !== null && o != null && 'all' in o && Object.hasOwn(o, 'all') && x !== o) n++; return n",
    1e5
  ],

  // Members
  [
    "const { length } = { length: 'abc'.length }; return ['abc'[1], 'abc'.at(-1), length, [1, 2]['1'], [1].x]",
    ["b", "c", 3, 2, null]
  ],
  ["const trim = ' a '.trim; return trim()", "a"],
  [
    "const u = new URL('https://a.cn/b?c=1'); u.pathname = '/论文'; u.searchParams.set('c', 2); return u",
    "https://a.cn/%E8%AE%BA%E6%96%87?c=2"
  ],
  ["const m = 'v=12'.match(/(?<name>\\w)=(\\d+)/); return [m.index, m.groups.name, m[2], m.length]", [0, "v", "12", 3]],
  // Promises
  ["const list = [1]; const call = tools.t.echo(list); list.push(2); return [await call, list]", [[1], [1, 2]]],
  ["try { await Promise.reject({ a: 1 }) } catch (e) { return [e, await Promise.resolve(5)] }", [{ a: 1 }, 5]],
  ["try { await Promise.all([tools.t.fail(1), tools.t.fail(2)]) } catch (e) { return e.message }", "1"],
  ["return await Promise.all(new Set([1, tools.t.echo(2)]))", [1, 2]],
  ["return [1, 2].map(async (n) => await tools.t.echo(n))", [1, 2]],

  ["return [Math.PI > 3, Number.MAX_SAFE_INTEGER]", [true, Number.MAX_SAFE_INTEGER]]
])("%s", (code, expected) => {
  // Comparing the whole result also shows that nothing was logged. `toEqual` ignores the order of
  // object keys, so the row about spread order returns a JSON string: integer keys come first in
  // ascending order, then the others in the order of their first insertion. That is why `b` stays
  // ahead of `z` although it is set again at the end.
  expect(runScript(code)).toEqual({ value: expected, logs: [] })
})

// Some rows hold rules that are stricter than JavaScript: a second `var a` is an error, a `var` in
// a loop head can't be seen after the loop, and strings can't be destructured as arrays. In the
// first row, the default of `a` reads `b` while `b` is declared but has no value yet, hence the
// message about initialization and not about an unknown identifier. In the last row, two calls
// fail without being awaited, and the first failure is reported in place of the value 1.
it.each([
  ["const f = (a = b, b) => a; f()", "Cannot access 'b' before initialization."],
  ["var a; var a", "Identifier 'a' has already been declared."],
  ["for (var i = 0; i < 1; i++); i", "Unknown identifier 'i'."],
  ["undefined = 1", "Cannot assign to constant 'undefined'."],
  ["for (const i = 0; i < 1; i++);", "Cannot assign to constant 'i'."],
  ["const [a] = 'ab'", "Array destructuring requires an array value."],
  ["const { size } = new Map()", "Object destructuring requires a data object value."],
  ["for (const c in 'ab');", "for...in requires a plain object, array, or tools reference in CodeMode."],
  ["switch (() => 1) { }", "Switch discriminants must be data values in CodeMode."],
  ["function* f() { }", "Generator functions are not supported in CodeMode."],
  ["class A { }", "Syntax 'ClassDeclaration' is not supported in CodeMode."],
  ["tools + 1", "Binary operators require data values in CodeMode."],
  ["[() => 1] == 1", "Binary operators require data values in CodeMode."],
  ["`${tools}`", "Template interpolation must contain plain objects only."],
  ["1 in 'ab'", "The 'in' operator requires a data object on the right-hand side."],
  ["1 instanceof Math", "The right-hand side of 'instanceof' must be a constructor CodeMode knows"],
  ["10n", "Literal must contain data only."],
  ["const o = { a: [] }; o.a[0] = o", "Array assignment result contains a circular value."],
  ["const a = []; a.push([a])", "Array.push result contains a circular value."],
  ["[][-1] = 1", "Array assignment index must be a non-negative integer."],
  ["const a = []; a[4294967294] = 1; a.fill(0)", "Array assignment index must be below"],
  ["[1].length = 0", "Array length cannot be assigned in CodeMode."],
  ["tools.t ??= 1", "Only data fields may be assigned in CodeMode."],
  ["new URL('https://a.cn').origin = 'b'", "URL.origin is read-only."],
  ["({ get a() { return 1 } })", "Only init object properties are supported."],
  ["({ ...'ab' })", "Object spread requires a data object in CodeMode."],
  [
    "const s = 'a'.repeat(6e5); await tools.t.echo(s, s)",
    "Arguments for tool 't.echo' exceeds the maximum text length"
  ],
  ["tools()", "The tools root is not callable."],
  ["Math()", "Only tools are callable in CodeMode."],
  ["'a'.big()", "String method 'big' is not available in CodeMode."],
  ["Object.values(tools)", "Object.values(...) cannot read tool references"],
  ["null.a", "Cannot read properties of null (reading 'a')."],
  ["tools.t.echo(1).then(1)", "A promise has no 'then' in CodeMode; await it to get its value."],
  ["throw { message: 'no' }", "Uncaught: no"],
  ["throw 42", "Uncaught: 42"],
  ["throw tools.t", "Uncaught: a non-data value"],
  ["const x = {", "Failed to parse TypeScript: "],
  ["} function f() {", "Unexpected token"],
  ["tools.t.fail('one'); tools.t.fail('two'); 1", "Unhandled rejection from an un-awaited tool call: one"]
])("%s: %s", (code, message) => {
  expect(runScript(code).error?.message).toContain(message)
})

// Each script must give what remains once its types are gone. In the first row, `(5)` has to stay
// a statement of its own after the type alias above it. In the row with three uses of `x`, both
// assertions are assignment targets, so 1 grows to 2 and then 3. The last row has `<` and `? (b)
// :`, which resemble type arguments and a typed arrow function but are a comparison and a
// conditional: 1 < 2 is true, and the truthy `a` selects 2.
it.each([
  ["interface A { x: number }\ntype B = 1\n(5)", 5],
  ["const f = <T,>(x: T, y?: T): T => y ?? x!; return f<string>('a') as unknown satisfies string", "a"],
  ["function f(this: any, a: number): asserts a is 5 { return a } return f(5)", 5],
  ["function f(a: string): string; function f(a: any) { return a } return f('a')", "a"],
  ["declare const a: number; const b: { a?: { c: 1 } } = {}; return b.a?.c!.toFixed() === undefined", true],
  ["let x = 1; x! += 1; (x as any) += 1; for (const y of <any>[x]) return y", 3],
  ["const a = 1, b = 2; return [a < b, a ? (b) : (d) => d]", [true, 2]]
])("ignores types: %s", (code, expected) => {
  expect(runScript(code)).toEqual({ value: expected, logs: [] })
})

it("reports the position of an error, even after removed types", () => {
  // The interface and the annotation stand before the failing name, so removing them must not
  // shift any line or column.
  const { error } = runScript("interface A { x: number }\nconst a: A = { x: 1 }\nreturn nope as A")
  // Lines and columns count from 1: "return " takes seven characters, so `nope` starts at column
  // 8. The position is expected twice, as text in the message and as numbers in `location`.
  expect(error).toMatchObject({
    message: "Unknown identifier 'nope'. (line 3, column 8)",
    location: { line: 3, column: 8 }
  })
})

it("reports the position of a syntax error", () => {
  const { error } = runScript("const a: number = 1\nconst b = 2 2\nreturn a")
  // The second `2` is the unexpected token. Ten characters precede the first `2` at column 11, and
  // a space follows it, which gives column 13. The `: number` on the line before must not affect
  // this.
  expect(error).toMatchObject({ kind: "ParseError", location: { line: 2, column: 13 } })
})

// Rows reach for the same few things by different routes: a function's constructor, the prototype
// of an object, host globals and module loading. Names are also built at run time, as in
// `'constru' + 'ctor'`, or come out of parsed JSON and entry lists, so a check of the script's
// text alone wouldn't satisfy the table. When adding a builtin that reads or writes keys, add its
// route here.
it.each([
  "return (() => 1).constructor('return process')()",
  "return [].constructor",
  "return 'a'['constru' + 'ctor']",
  "return ({}).__proto__",
  "return ({ ['__proto__']: 1 })",
  "const o = {}; o['__proto__'] = { polluted: 1 }",
  "const { constructor } = {}; return constructor",
  "return Object.getPrototypeOf([])",
  "return Math.max.constructor",
  "return new Date(0).constructor",
  "return tools.constructor.constructor('return 1')()",
  'return JSON.parse(\'{"__proto__": { "polluted": 1 }}\')',
  "return Object.fromEntries([['__proto__', 1]])",
  "return 'a'.match(/a/).constructor",
  "return this",
  "return globalThis",
  "return process",
  "return require('fs')",
  "return import('fs')",
  "return new Function('return 1')",
  "return eval('1')",
  "try { null.x } catch (e) { return e.constructor }",
  "return new.target"
])("doesn't let a script reach its host: %s", (code) => {
  // An error is required. A script that merely gets undefined or null back, for example from
  // `return process`, doesn't pass.
  expect(runScript(code).error).toBeDefined()
  // A new host object inherits from the host's `Object.prototype`, so it would show `polluted` if
  // one of the `__proto__` rows had written through to that prototype.
  expect({}).not.toHaveProperty("polluted")
})
