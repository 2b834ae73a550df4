import { onCleanup } from "solid-js"

/** Shares one object for each key among the reactive owners that ask for it, and drops it with the last of them. */
export function createRefCountMap<Key, Item, Identity = Key>(
  create: (key: Key) => Item,
  remove?: (identity: Identity, item: Item) => void,
  identify: (key: Key) => Identity = (key) => key as Key & Identity
) {
  const entries = new Map<Identity, { item: Item; holders: number }>()
  return (key: Key) => {
    const identity = identify(key)
    // When `create` throws, this owner holds nothing, and so must release nothing.
    const entry = entries.get(identity) ?? { item: create(key), holders: 0 }
    entries.set(identity, entry)
    entry.holders++
    onCleanup(() => {
      if (--entry.holders > 0) return
      entries.delete(identity)
      remove?.(identity, entry.item)
    })
    return entry.item
  }
}
