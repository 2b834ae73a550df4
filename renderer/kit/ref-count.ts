import { onCleanup } from "solid-js"

/** Shares one object per key among the reactive owners that request it, until the last one is disposed. */
export function createRefCountMap<Key, Item, Identity = Key>(
  create: (key: Key) => Item,
  remove?: (identity: Identity, item: Item) => void,
  identify: (key: Key) => Identity = (key) => key as Key & Identity
) {
  const entries = new Map<Identity, { item: Item; holders: number }>()
  return (key: Key) => {
    const identity = identify(key)
    // If `create` throws, this owner isn't counted, and so it releases nothing.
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
