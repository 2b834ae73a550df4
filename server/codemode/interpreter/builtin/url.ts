/*
 * Creates the URL objects of a script and answers their methods. The constructor and the static
 * functions share `parse`, which gives null for an invalid URL. The constructor turns that into a
 * TypeError, `URL.parse` returns it and `URL.canParse` reports false.
 */
import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { uriArgument } from "#server/codemode/interpreter/builtin/coercion.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import { SandboxURL, type Value } from "#server/codemode/interpreter/value.ts"

/** All other properties are read-only, as in JavaScript. */
export const urlWritableProperties: ReadonlySet<string> = new Set([
  "href",
  "protocol",
  "username",
  "password",
  "host",
  "hostname",
  "port",
  "pathname",
  "search",
  "hash"
])

export function constructURL(args: Value[], node: Node) {
  if (args.length === 0) {
    throw new InterpreterRuntimeError("new URL(...) requires a URL string and an optional base URL.", node).withType(
      "TypeError"
    )
  }
  const url = parse(args, "new URL")
  if (url) return new SandboxURL(url)
  // The base is mentioned only if one was passed, because either text may then be the invalid one.
  const orBase = args[1] === undefined ? "" : " or base URL"
  throw new InterpreterRuntimeError(`new URL(...) received an invalid URL${orBase}.`, node).withType("TypeError")
}

export function invokeURLStatic(name: string, args: Value[], node: Node) {
  if (name !== "canParse" && name !== "parse") throw unavailable(`URL.${name}`, node)
  if (args.length === 0) {
    throw new InterpreterRuntimeError(`URL.${name} requires a URL argument.`, node).withType("TypeError")
  }
  const url = parse(args, `URL.${name}`)
  if (name === "canParse") return url !== null
  return url && new SandboxURL(url)
}

/**
 * Uses the host's `URL.parse`, which doesn't throw for an invalid URL. A missing base must stay
 * undefined, or its text would be parsed as a base.
 */
const parse = ([input, base]: Value[], label: string) =>
  URL.parse(uriArgument(input, `${label} input`), base === undefined ? undefined : uriArgument(base, `${label} base`))

export function invokeURLMethod({ url }: SandboxURL, name: string, node: Node) {
  // Both names give the full address, as in JavaScript.
  if (name === "toString" || name === "toJSON") return url.href
  throw unavailable(`URL method '${name}'`, node)
}
