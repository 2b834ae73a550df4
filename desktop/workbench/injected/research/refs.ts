// By what names the agent knows the elements of this page. Each script is a text of its own, so they share a global.

import { isInPage } from "#desktop/workbench/injected/research/dom.ts"

interface ResearchRefs {
  /** Of the page that was read. */
  url: string
  /** Those of the last reading. They must not keep what the page has removed. */
  nodes: Map<string, { node: WeakRef<Element>; label: string }>
  /** An element keeps its name as long as its document lives. */
  names: WeakMap<Element, string>
  /** What the last reading said, and with what it began. */
  lines: Set<string>
  start?: WeakRef<Node> | undefined
  /** Where it ended before the page did. */
  rest?: { ref: string; node: WeakRef<Node>; offset: number } | undefined
}

declare global {
  var researchRefs: ResearchRefs | undefined
}

/** An element with this id would be a global too, though no own one. */
export const knownRefs = () => (Object.hasOwn(globalThis, "researchRefs") ? globalThis.researchRefs : undefined)

/** Nothing for a name from another page or an older reading, and for an element that has gone. */
export function findRef(ref: string) {
  const refs = knownRefs()
  const known = refs?.url === location.href ? refs.nodes.get(ref) : undefined
  const node = known?.node.deref()
  return known && node && isInPage(node) ? { node, label: known.label } : undefined
}
