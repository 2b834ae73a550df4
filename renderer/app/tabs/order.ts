import { adjacentItem } from "#renderer/kit/list/adjacent.ts"

/** Applies a new order to the visible keys. Hidden keys keep their position. */
export function mergeVisibleTabOrder(all: readonly string[], shown: readonly string[], next: readonly string[]) {
  const rest = next.values()
  return all.map((key) => (shown.includes(key) ? (rest.next().value ?? key) : key))
}

/** Returns the key at an offset from the current one. Wraps around at both ends. */
export function adjacentTabKey(order: readonly string[], current: string | undefined, offset: number) {
  const index = current === undefined ? -1 : order.indexOf(current)
  return index < 0 ? undefined : adjacentItem(order, index, offset)
}
