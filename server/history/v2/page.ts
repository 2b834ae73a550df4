// Pages of a list that is read from either end. Every page comes out in the order that was asked for.

export type Order = "asc" | "desc"
export type Direction = "previous" | "next"

/** How to read a page: the rows beyond its cursor, nearest first. */
export function reading(order: Order, direction: Direction) {
  const isAscending = (order === "asc") === (direction === "next")
  return {
    isAscending,
    inOrder: <Row>(rows: readonly Row[]) => (direction === "previous" ? rows.toReversed() : rows)
  }
}
