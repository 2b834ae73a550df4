// Keeps a store for each directory in use, and removes stores that were not used for a while.

import { createRoot, getOwner, onCleanup, type Owner } from "solid-js"
import { pathKey } from "#renderer/kit/path-key.ts"

export const MAX_DIR_STORES = 24
export const DIR_IDLE_TTL_MS = 15 * 60 * 1000

export type EvictionGuard = <Result>(work: Promise<Result>) => Promise<Result>

interface Usage {
  pins: number
  lastAccessAt: number
}

/** `create` runs under a new reactive root, which is disposed when the store is evicted. */
export function createDirectoryStores<Store>(create: (key: string, withoutEviction: EvictionGuard) => Store) {
  const owner = getOwner()
  type Entry = Usage & { readonly store: Store; readonly holders: WeakSet<Owner>; readonly dispose: () => void }
  const entries = new Map<string, Entry>()

  /** Resets the idle time, so that callers without a reactive owner can use the store for a while too. */
  function openEntry(directory: string) {
    const key = pathKey(directory)
    const entry = entries.get(key) ?? createRoot((dispose) => createEntry(key, dispose), owner)
    entries.set(key, entry)
    entry.lastAccessAt = Date.now()
    evict(key)
    return entry
  }

  function createEntry(key: string, dispose: () => void): Entry {
    const withoutEviction: EvictionGuard = (work) => work.finally(pin(entry))
    const entry: Entry = {
      store: create(key, withoutEviction),
      pins: 0,
      lastAccessAt: 0,
      holders: new WeakSet(),
      dispose
    }
    return entry
  }

  function pin(entry: Entry) {
    entry.pins++
    return () => {
      entry.pins--
      // A memo that runs again releases the store for a moment. It must not be evicted then.
      entry.lastAccessAt = Date.now()
    }
  }

  /** Returns a store, and pins it until the reactive owner of the caller is disposed or runs again. */
  function child(directory: string) {
    const entry = openEntry(directory)
    const holder = getOwner()
    if (holder && holder !== owner && !entry.holders.has(holder)) {
      entry.holders.add(holder)
      const unpin = pin(entry)
      onCleanup(() => {
        entry.holders.delete(holder)
        unpin()
      })
    }
    return entry.store
  }

  function evict(keptKey: string) {
    for (const key of pickDirectoriesToEvict(entries, Date.now())) {
      if (key === keptKey) continue
      entries.get(key)?.dispose()
      entries.delete(key)
    }
  }

  return {
    child,
    peek: (directory: string) => openEntry(directory).store,
    all: () => [...entries.values()].map((entry) => entry.store),
    dispose() {
      for (const entry of entries.values()) entry.dispose()
      entries.clear()
    }
  }
}

/** Returns all idle stores, and the least recently used ones beyond the maximum. Pinned stores are never evicted. */
function pickDirectoriesToEvict(stores: ReadonlyMap<string, Usage>, now: number) {
  const overflow = stores.size - MAX_DIR_STORES
  return [...stores]
    .filter(([, usage]) => usage.pins === 0)
    .sort(([, a], [, b]) => a.lastAccessAt - b.lastAccessAt)
    .filter(([, usage], index) => index < overflow || now - usage.lastAccessAt >= DIR_IDLE_TTL_MS)
    .map(([key]) => key)
}
