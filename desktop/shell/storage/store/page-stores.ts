// The stores for the pages: strings by key. The passwords of servers are encrypted before they are written to disk.

import { applyStoreChange, type StoreChange } from "#common/page-store/store-change.ts"
import { isPageStoreName } from "#common/page-store/store-name.ts"
import { type KeyStore, sealPasswords, unsealPasswords } from "#desktop/shell/storage/store/sealed.ts"
import { getStore, type Store } from "#desktop/shell/storage/store/store.ts"

/** Returns the account's folder. Throws if the account has changed. */
type Folder = () => string
export function createPageStores(keyStore: KeyStore) {
  /**
   * Queues the operations of each store. Encryption is asynchronous, but operations must run completely and in order.
   */
  const queues = new Map<string, Promise<unknown>>()

  async function enqueue<T>(folder: Folder, name: string, work: (store: () => Store) => T | Promise<T>) {
    if (!isPageStoreName(name)) throw new Error("Invalid store name")
    const done = Promise.resolve(queues.get(name)).then(() => work(() => getStore(name, folder())))
    queues.set(name, Promise.allSettled([done]))
    return done
  }

  async function read(store: () => Store, key: string) {
    const value = store().get(key) ?? null
    return value === null
      ? null
      : unsealPasswords(keyStore, key, typeof value === "string" ? value : JSON.stringify(value))
  }

  async function save(store: () => Store, key: string, text: string) {
    const sealed = await sealPasswords(keyStore, key, text)
    store().set(key, sealed)
    return text
  }

  return {
    get: (folder: Folder, name: string, key: string) => enqueue(folder, name, (store) => read(store, key)),
    set: (folder: Folder, name: string, key: string, text: string) =>
      enqueue(folder, name, (store) => save(store, key, text)),
    change: (folder: Folder, name: string, key: string, change: StoreChange) =>
      enqueue(folder, name, async (store) => save(store, key, applyStoreChange(await read(store, key), change))),
    delete: (folder: Folder, name: string, key: string) => enqueue(folder, name, (store) => store().delete(key)),
    /** Returns the deleted keys. */
    clear: (folder: Folder, name: string) =>
      enqueue(folder, name, (store) => {
        const keys = store().keys()
        store().clear()
        return keys
      }),
    keys: (folder: Folder, name: string) => enqueue(folder, name, (store) => store().keys()),
    waitUntilIdle: () => Promise.all(queues.values())
  }
}
