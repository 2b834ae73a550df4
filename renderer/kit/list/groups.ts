// Filters, sorts and groups the items of a list.

import { bestMatches } from "#renderer/kit/list/matches.ts"

export interface Group<Item> {
  category: string
  items: Item[]
}

export interface Arrangement<Item> {
  /** The fields to search. A dot reaches a nested field, as in "provider.name". */
  filterKeys?: readonly string[] | undefined
  /** Such items are shown whatever the filter is, after the matches. */
  skipFilter?: ((item: Item) => boolean) | undefined
  groupBy?: ((item: Item) => string) | undefined
  sortBy?: ((a: Item, b: Item) => number) | undefined
  sortGroupsBy?: ((a: Group<Item>, b: Group<Item>) => number) | undefined
}

export function arrangeItems<Item>(items: readonly Item[], filter: string, rules: Arrangement<Item>): Group<Item>[] {
  const needle = filter.trim().toLowerCase()
  const sequence = needle ? search(items, needle, rules) : items
  const groups = [...Map.groupBy(sequence, (item) => rules.groupBy?.(item) ?? "")].map(([category, members]) => ({
    category,
    items: rules.sortBy ? members.sort(rules.sortBy) : members
  }))
  return rules.sortGroupsBy ? groups.sort(rules.sortGroupsBy) : groups
}

function search<Item>(items: readonly Item[], needle: string, { filterKeys, skipFilter }: Arrangement<Item>) {
  const { kept = [], searched = [] } = Object.groupBy(items, (item) => (skipFilter?.(item) ? "kept" : "searched"))
  return [...bestMatches(searched, needle, filterKeys ?? [String]), ...kept]
}
