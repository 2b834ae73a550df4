import fuzzysort, { type Key } from "fuzzysort"

/** Returns the best matches first. Equal ones keep their order, which the library alone would shuffle. */
export function bestMatches<Item>(items: readonly Item[], query: string, keys: readonly Key<Item>[]): Item[] {
  const indexes = new Map(items.map((item, index) => [item, index]))
  const indexOf = (item: Item) => indexes.get(item) ?? 0
  return [...fuzzysort.go(query, items, { keys, threshold: 0, limit: Infinity })]
    .sort((a, b) => b.score - a.score || indexOf(a.obj) - indexOf(b.obj))
    .map(({ obj }) => obj)
}
