// Looks up names in the tree of tools. Kept small, because the script's thread loads it.

import { isBlockedMember, ToolRuntimeError } from "#server/codemode/diagnostic.ts"

/** The names of the tools without their definitions, which the script's thread doesn't need. */
export interface NameTree {
  /** null for a tool. */
  readonly [name: string]: NameTree | null
}

/** Returns the names below a path, for example for `Object.keys`. */
export function namespaceKeys(names: NameTree, path: readonly string[]): readonly string[] {
  const found = findNode<NameTree | null>(names, path, (node): node is NameTree => node !== null)
  if (found === undefined) {
    throw new ToolRuntimeError("UnknownTool", `Unknown tool namespace '${path.join(".")}'.`, [
      "Object.keys(tools) lists the available namespaces; tools.$codemode.search({ query }) finds described tools."
    ])
  }
  return Object.keys(found ?? {})
}

/**
 * Returns the node at a path, or undefined. Checks own members only, because a script can also ask for "constructor".
 */
export function findNode<Node>(
  root: Node,
  path: readonly string[],
  isNamespace: (node: Node) => node is Node & Readonly<Record<string, Node>>
) {
  let node: Node = root
  for (const name of path) {
    if (isBlockedMember(name) || !isNamespace(node) || !Object.hasOwn(node, name)) return undefined
    node = node[name]!
  }
  return node
}
