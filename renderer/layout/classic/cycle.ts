/** The entry so many places away, around the ends. From outside the list, its first or its last one. */
export function stepFrom<Item>(list: readonly Item[], index: number, offset: number) {
  if (index < 0) return list.at(offset > 0 ? 0 : -1)
  return list[(((index + offset) % list.length) + list.length) % list.length]
}
