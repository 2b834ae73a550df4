import { stripTypeScriptTypes } from "node:module"
import { type Options, parse } from "acorn"
import { assert, expect, it } from "vitest"
import { withoutTypes } from "#server/runtime/typescript/types.ts"

const options: Options = { ecmaVersion: "latest", sourceType: "module", locations: true }

/** The syntax tree of JavaScript code, without positions and empty statements. */
const meaning = (code: string) =>
  JSON.stringify(parse(code, options), (key, value) =>
    ["start", "end", "loc"].includes(key)
      ? undefined
      : Array.isArray(value)
        ? value.filter((node) => node?.type !== "EmptyStatement")
        : value
  )

it.each([
  'import type { A } from "a"; import { type B, C } from "b"; export type { D } from "d"; export { type B, C }',
  "export interface I { a: 1 }\ntype T = 1\ndeclare const q: number\nexport declare function f(): void",
  "(x) as any; a! += 1; b satisfies C; new Map<string, Array<number>>(); f<string>`x`",
  "const f = async <T,>(a: T, { b }: { b?: 1 } = {}, ...rest: any[]): Promise<T> => a; let v!: number",
  "function f(this: Window, a?: string): a is 'b'\nfunction f(a: any) { return a }\nfunction g(this: any) {}",
  "let a: number\n(f as any)\nconst b = a as number\n;[1].map(String)\nb!\n`x`",
  "export abstract class A<T> extends B<T> implements C, D<T> { abstract m(): void; declare x: 1; [k: string]: any }",
  "class A { private static readonly x?: number = 1; y!: string\n protected async n?<U>(): Promise<U> {} o(): void; o() {} }",
  "const f = () => { return <\n  T,\n>(a: T) => a }\nconst g = async <\n  T\n>(a: T): Promise<{\n  b: T\n}> => a",
  "class A { b = 1\n private ['c'] = 2\n public *d() {} }; [a < b > -c]",
  "const a = 1, b = 2; [a < b, a ? (b) : (d) => d, { as: 1 }.as]"
])("removes the same types as Node: %s", (code) => {
  const plain = withoutTypes(code, options)
  assert.strictEqual(meaning(plain), meaning(stripTypeScriptTypes(code)))
  assert.lengthOf(plain, code.length)
})

it.each([
  ["let a\nenum E { A }", "An enum is not supported", 2],
  ["class A { constructor(private a: 1) {} }", "A parameter that is a property too is not supported", 1],
  ["() => { return <\nany\n>a }", "A type assertion of several lines is not supported", 1],
  ["let a: =", "Unexpected token (1:7)", 1]
])("refuses %j", (code, message, line) => {
  expect(() => withoutTypes(code, options)).toThrow(
    expect.objectContaining({ message, loc: expect.objectContaining({ line }) })
  )
})
