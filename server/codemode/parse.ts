// Parses a script. Types count for nothing: whatever speaks of them is taken out of the tree.

import { tsPlugin } from "@sveltejs/acorn-typescript"
import { type Node, type Options, parse, Parser, type Position, type Program } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"

const TypeScriptParser = Parser.extend(tsPlugin())

/** As in the body of an asynchronous function. */
const options: Options = {
  ecmaVersion: "latest",
  sourceType: "script",
  allowReturnOutsideFunction: true,
  allowAwaitOutsideFunction: true,
  locations: true
}

export function parseProgram(code: string): Program {
  try {
    return withoutTypes(TypeScriptParser.parse(code, options))
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error
    return parseJavaScript(code) ?? refuse(error)
  }
}

/** For what the plugin misreads, such as `a ? (b) : (c) => d`. */
function parseJavaScript(code: string) {
  try {
    return parse(code, options)
  } catch {
    return undefined
  }
}

function refuse({ message, loc: start }: SyntaxError & { readonly loc?: Position }): never {
  if (message.startsWith("Not enough stack space")) throw new RangeError("Too much recursion")
  const place = start && { type: "", start: 0, end: 0, loc: { start, end: start } }
  const reason = message.replace(/ \(\d+:\d+\)$/, "")
  throw new InterpreterRuntimeError(`Failed to parse TypeScript: ${reason}`, place, "ParseError")
}

/** Such as `value as Type`, which is the value. */
const wrappers = new Set([
  "TSAsExpression",
  "TSInstantiationExpression",
  "TSNonNullExpression",
  "TSSatisfiesExpression",
  "TSTypeAssertion"
])
const declarations = new Set(["TSDeclareFunction", "TSInterfaceDeclaration", "TSTypeAliasDeclaration"])

interface TypedNode extends Node {
  expression?: TypedNode
  declare?: boolean
}

function withoutTypes<Found extends TypedNode>(node: Found): Found {
  if (wrappers.has(node.type)) return withoutTypes(node.expression as Found)
  if (declarations.has(node.type) || node.declare) return { ...node, type: "EmptyStatement" }
  for (const [key, child] of Object.entries(node)) {
    if (Array.isArray(child)) Object.assign(node, { [key]: child.filter(isNoThisType).map(withoutTypesIfNode) })
    else if (isNode(child)) Object.assign(node, { [key]: withoutTypes(child) })
  }
  return node
}

const isNode = (value: unknown): value is TypedNode => typeof value === "object" && value !== null && "type" in value

const withoutTypesIfNode = (value: unknown) => (isNode(value) ? withoutTypes(value) : value)

/** The first parameter of a function may only tell what `this` is. */
const isNoThisType = (value: unknown) => !(isNode(value) && "name" in value && value.name === "this")
