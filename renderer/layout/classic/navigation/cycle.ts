/** Returns the entry `offset` places away, wrapping around. For an index of -1, it starts at one end of the list. */
export function adjacentItem<Item>(list: readonly Item[], index: number, offset: number) {
  if (index < 0) return list.at(offset > 0 ? 0 : -1)
  return list[(((index + offset) % list.length) + list.length) % list.length]
}
