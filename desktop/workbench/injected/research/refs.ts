// The refs by which the agent identifies elements. They are kept in a global variable, because each script is evaluated
// separately.

import { isInPage } from "#desktop/workbench/injected/research/dom.ts"

interface ResearchRefs {
  /** The address of the page that was read. */
  url: string
  /** The elements of the last reading. Weak references let removed elements be garbage-collected. */
  nodes: Map<string, { node: WeakRef<Element>; label: string }>
  /** The ref of each element, which never changes. */
  names: WeakMap<Element, string>
  /** The text of the last reading. */
  lines: Set<string>
  start?: WeakRef<Node> | undefined
  /** Where the last reading was cut off. */
  rest?: { ref: string; node: WeakRef<Node>; offset: number } | undefined
}

declare global {
  var researchRefs: ResearchRefs | undefined
}

/** `hasOwn` ignores an element with this id, which browsers also make a global variable. */
export const knownRefs = () => (Object.hasOwn(globalThis, "researchRefs") ? globalThis.researchRefs : undefined)

/** Finds an element by its ref. Returns undefined if the ref is from another page, or the element was removed. */
export function findRef(ref: string) {
  const refs = knownRefs()
  const known = refs?.url === location.href ? refs.nodes.get(ref) : undefined
  const node = known?.node.deref()
  return known && node && isInPage(node) ? { node, label: known.label } : undefined
}
