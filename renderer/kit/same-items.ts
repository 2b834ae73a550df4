/**
 * Compares by position with `===`, so [1, 2] and [2, 1] differ.
 */
export const sameItems = <Item>(a: readonly Item[], b: readonly Item[]) =>
  a.length === b.length && a.every((item, index) => item === b[index])
