// Reads and calls every member name that JavaScript knows on every kind of value, and checks that no result belongs to
// the host.

import { expect, it } from "vitest"
import { BuiltinValue, dataPrototype, Reference } from "#server/codemode/interpreter/value.ts"
import { interpret } from "#test/script.ts"

const hostTypes = [Object, Array, String, Number, Boolean, Function, Date, RegExp, Map, Set, URL, URLSearchParams]
/**
 * Taking both the constructor and its prototype collects the names of static members as well as
 * those of instances.
 */
const hosts = [...hostTypes, Promise, Error].flatMap((type) => [type, type.prototype]).concat([Math, JSON, console])
/**
 * The names added by hand include fields of the interpreter's own classes, such as `regex`,
 * `scope` and `url`, which must not be readable from a script either.
 */
const names = new Set([...hosts.flatMap(Object.getOwnPropertyNames), "0", "groups", "indices", "regex", "scope", "url"])

/**
 * The expression is inserted anew for each attempt, so a method that changes its receiver doesn't
 * affect later ones. Errors are collected like results. The callbacks return all their arguments,
 * so that what a built-in method passes to them can show up in its result.
 */
const script = (value: string) => `
  const found = []
  const attempt = async (work) => { try { found.push(await work()) } catch (error) { found.push(error) } }
  const lists = [[], ["a"], [1, 2], [/(?<n>a)/g, (...all) => all], [(...all) => all], [[["a", 1]]]]
  for (const name of ${JSON.stringify([...names])}) {
    attempt(() => (${value})[name])
    for (const list of lists) attempt(() => (${value})[name](...list))
  }
  return found`

/** Returns the first value that is neither plain data nor one of the interpreter's own types. */
function foreign(root: unknown) {
  const seen = new Set([root])
  // A set also visits the items added during its iteration, so this reaches nested members, and
  // visits a repeated object just once.
  for (const value of seen) {
    if (typeof value === "function" || typeof value === "symbol") return value
    if (typeof value !== "object" || value === null) continue
    // The interpreter's wrappers hold host objects inside, so their fields are not searched.
    if (value instanceof BuiltinValue || value instanceof Reference) continue
    // Arrays have the host's prototype by design, so only their members are checked.
    if (!Array.isArray(value) && Object.getPrototypeOf(value) !== dataPrototype) return value
    for (const member of Object.values(value)) seen.add(member)
  }
  return undefined
}

it.each([
  "'a1b'",
  "5",
  "true",
  "[1, [2], { a: 1 }]",
  "({ a: 1 })",
  "'a'.match(/(?<n>a)/d)",
  "new Date(0)",
  "/(?<n>a)(b)?/dg",
  "new Map([[1, 2]])",
  "new Set('ab')",
  "new URL('http://a.cn/?b=c#d')",
  "new URLSearchParams('a=1')",
  "new TypeError('a')",
  "tools",
  "tools.t.echo",
  "tools.t.echo(1)",
  "Promise",
  "(() => 1)",
  "'a'.trim",
  "Math.max",
  "Object",
  "Number",
  "RegExp",
  "Error"
])("exposes nothing of its host: %s", (value) => {
  expect(foreign(interpret(script(value)))).toBeUndefined()
})
