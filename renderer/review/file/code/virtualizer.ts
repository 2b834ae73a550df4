import { Virtualizer } from "@pierre/diffs"
import { scrollParent } from "#renderer/kit/scroll/parent.ts"

const shared = new Map<HTMLElement | Document, { virtualizer: Virtualizer; leases: Set<object> }>()

/** All views in one scrolling element share a virtualizer; the last one to leave ends it. */
export function acquireVirtualizer(element: HTMLElement) {
  const root = scrollParent(element) ?? document
  const entry = shared.get(root) ?? { virtualizer: new Virtualizer(), leases: new Set() }
  if (!shared.has(root)) {
    // The child that holds the rows is watched for changes of its height.
    entry.virtualizer.setup(
      root,
      [...root.children].find((child) => child.contains(element))
    )
    shared.set(root, entry)
  }
  const lease = {
    virtualizer: entry.virtualizer,
    viewHeight: () => (root instanceof Document ? innerHeight : root.clientHeight),
    release() {
      if (!entry.leases.delete(lease) || entry.leases.size > 0) return
      entry.virtualizer.cleanUp()
      shared.delete(root)
    }
  }
  entry.leases.add(lease)
  return lease
}
