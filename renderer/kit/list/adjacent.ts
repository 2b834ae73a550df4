/**
 * Returns the item `offset` places away, and continues at the other end. For the index -1, returns the first or last
 * item.
 */
export const adjacentItem = <Item>(items: readonly Item[], index: number, offset: number) =>
  items.at(index < 0 ? Math.min(offset, 0) : (index + offset) % items.length)
