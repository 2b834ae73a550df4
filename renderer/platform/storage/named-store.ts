import type { StoreChange } from "#common/page-store/store-change.ts"
import { DEFAULT_STORAGE } from "#common/page-store/store-name.ts"

/** A store that all windows share. */
export interface NamedStore extends ItemStore {
  /** Removes all items of this store. */
  clear(): Promise<void>
}

export interface ItemStore {
  getItem(key: string): Promise<string | null>
  setItem(key: string, text: string): Promise<void>
  removeItem(key: string): Promise<void>
  /** Merges the change into the stored text atomically, and returns the result. */
  changeItem(key: string, change: StoreChange): Promise<string>
  /** Notifies the listener when another window changes the item, until the returned function is called. */
  subscribe(key: string, listener: (text: string | null) => void): () => void
}

/** Creates each store only once. */
export function memoizeStores(create: (name: string) => NamedStore) {
  const stores = new Map<string, NamedStore>()
  return (name = DEFAULT_STORAGE) => {
    const store = stores.get(name) ?? create(name)
    stores.set(name, store)
    return store
  }
}
