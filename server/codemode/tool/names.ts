// Finds the way through the namespaces below the global `tools`. The thread of a script loads this, so it stays small.

import { isBlockedMember, ToolRuntimeError } from "#server/codemode/diagnostic.ts"

/** The names of a tree without what they stand for, which is all that the script's thread needs of it. */
export interface NameTree {
  /** A tool has no names below it. */
  readonly [name: string]: NameTree | null
}

/** The names below a path, for `Object.keys` and the like. */
export function namespaceKeys(names: NameTree, path: readonly string[]): readonly string[] {
  const found = walk<NameTree | null>(names, path, (node): node is NameTree => node !== null)
  if (found === undefined) {
    throw new ToolRuntimeError("UnknownTool", `Unknown tool namespace '${path.join(".")}'.`, [
      "Object.keys(tools) lists the available namespaces; tools.$codemode.search({ query }) finds described tools."
    ])
  }
  return Object.keys(found ?? {})
}

/** Only what a namespace itself holds counts: a script asks for "constructor" too. */
export function walk<Node>(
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
