// The tools that a script can call, as a tree of namespaces below its global `tools`.

import type { Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { ToolRuntimeError } from "#server/codemode/diagnostic.ts"
import { findNode, type NameTree } from "#server/codemode/tool/names.ts"

/** One of our own schemas, or the JSON Schema of an external tool. */
export type DataSchema = (Schema.Top & { readonly DecodingServices: never }) | JsonRecord

interface DefinitionFields {
  readonly description: string
  readonly input: DataSchema
  readonly output?: DataSchema | undefined
  /** The script can catch its failure. */
  readonly run: (input: any) => Effect.Effect<unknown, unknown>
}

/** A class, which distinguishes it from a namespace with members of the same names. */
class ToolDefinition implements DefinitionFields {
  declare readonly description: string
  declare readonly input: DataSchema
  declare readonly output?: DataSchema | undefined
  declare readonly run: DefinitionFields["run"]

  constructor(fields: DefinitionFields) {
    Object.assign(this, fields)
  }
}
export type { ToolDefinition }

type HostFunction = (...args: readonly any[]) => unknown

export interface ToolTree {
  readonly [name: string]: ToolTree | ToolDefinition | HostFunction
}
type ToolNode = ToolTree[string]

export const makeToolDefinition = (fields: DefinitionFields) => new ToolDefinition(fields)

export const isToolDefinition = (value: unknown): value is ToolDefinition => value instanceof ToolDefinition

const isTool = (node: ToolNode): node is ToolDefinition | HostFunction =>
  typeof node === "function" || isToolDefinition(node)

export const namesOf = (tree: ToolTree): NameTree =>
  Object.fromEntries(Object.entries(tree).map(([name, node]) => [name, isTool(node) ? null : namesOf(node)]))

export function resolveTool(tree: ToolTree, path: readonly string[]) {
  const found = findNode<ToolNode>(tree, path, (node): node is ToolTree => !isTool(node))
  const name = path.join(".")
  if (found === undefined) {
    throw new ToolRuntimeError("UnknownTool", `Unknown tool '${name}'.`, [
      "Use tools.$codemode.search({ query }) to find available described tools."
    ])
  }
  if (!isTool(found)) throw new ToolRuntimeError("UnknownTool", `Tool '${name}' is not callable.`)
  return found
}

/** Returns all tools that have a definition, with their paths. */
export const collectDefinitions = (
  tree: ToolTree,
  path: readonly string[] = []
): readonly (readonly [path: string, definition: ToolDefinition])[] =>
  Object.entries(tree).flatMap(([name, node]) => {
    const toolPath = [...path, name]
    if (isToolDefinition(node)) return [[toolPath.join("."), node] as const]
    return typeof node === "function" ? [] : collectDefinitions(node, toolPath)
  })
