// Named stores in the browser's local storage, which may be full or denied.

import { applyStoreChange } from "#common/page-store/store-change.ts"
import { DEFAULT_STORAGE, STORE_PREFIX } from "#common/page-store/store-name.ts"
import { withTabLock } from "#renderer/platform/browser/tabs.ts"
import { reportStorageFailure } from "#renderer/platform/storage/failure.ts"
import { memoizeStores } from "#renderer/platform/storage/named-store.ts"

const CACHE_MAX_BYTES = 8 * 1024 * 1024

/** `open` is called for each access, because merely reading `localStorage` throws if it is denied. */
export function createLocalStores(open = () => localStorage) {
  const cache = createCache()

  return memoizeStores((name) => {
    const itemName = (key: string) => (name === DEFAULT_STORAGE ? key : `${name}:${key}`)
    /** After a failure, this store is kept in the cache until the page is reloaded. */
    let memoryOnly = false

    function attempt<T>(operation: "read" | "write", use: (storage: Storage) => T) {
      if (memoryOnly) return undefined
      try {
        return use(open())
      } catch (error) {
        memoryOnly = true
        console.warn(`Local storage failed; "${name}" is kept in memory from now on`, error)
        reportStorageFailure({ operation })
        return undefined
      }
    }

    function read(key: string) {
      const text = attempt("read", (storage) => storage.getItem(itemName(key)))
      // Other tabs evict items with our prefix, which stay in the cache. Any other item that is missing was removed.
      if (text === null && !itemName(key).startsWith(STORE_PREFIX)) cache.delete(itemName(key))
      if (typeof text !== "string") return cache.get(itemName(key))
      cache.set(itemName(key), text)
      return text
    }

    function write(key: string, text: string) {
      cache.set(itemName(key), text)
      for (const evicted of attempt("write", (storage) => writeEvicting(storage, itemName(key), text)) ?? [])
        cache.delete(evicted)
      return text
    }

    function remove(key: string) {
      cache.delete(itemName(key))
      attempt("write", (storage) => storage.removeItem(itemName(key)))
    }

    return {
      getItem: async (key) => read(key),
      setItem: async (key, text) => void write(key, text),
      changeItem: (key, change) => withTabLock(itemName(key), () => write(key, applyStoreChange(read(key), change))),
      async removeItem(key) {
        remove(key)
        // Removes the item again after a change that is still waiting for its turn.
        await withTabLock(itemName(key), () => remove(key))
      },
      async clear() {
        const names = attempt("read", (storage) => Object.keys(storage)) ?? cache.names()
        for (const item of names) if (item.startsWith(`${name}:`)) remove(item.slice(name.length + 1))
      },
      subscribe(key, listener) {
        const onStorage = (event: StorageEvent) => {
          if (memoryOnly || event.key !== itemName(key)) return
          cache.delete(event.key)
          // The event's value may be older than a write by this page.
          listener(read(key))
        }
        window.addEventListener("storage", onStorage)
        return () => window.removeEventListener("storage", onStorage)
      }
    }
  })
}

/**
 * Makes room by evicting our own items, the largest first, and returns their names. If that doesn't help, it restores
 * them all and throws the error.
 */
function writeEvicting(storage: Storage, name: string, text: string) {
  const tryWrite = () => {
    try {
      storage.setItem(name, text)
      return true
    } catch (error) {
      if (isQuotaFailure(error)) return false
      throw error
    }
  }
  if (tryWrite()) return []

  const others = Object.entries<string>(storage)
    .filter(([other]) => other !== name && other.startsWith(STORE_PREFIX))
    .sort(([, a], [, b]) => b.length - a.length)
  const removed = new Map<string, string | null>()
  try {
    for (const victim of [name, ...others.map(([other]) => other)]) {
      removed.set(victim, storage.getItem(victim))
      storage.removeItem(victim)
      if (tryWrite()) return [...removed.keys()].slice(1)
    }
    throw new DOMException(`No room for "${name}"`, "QuotaExceededError")
  } catch (error) {
    for (const [victim, kept] of removed) if (kept !== null) storage.setItem(victim, kept)
    throw error
  }
}

function isQuotaFailure(error: unknown) {
  if (typeof error !== "object" || error === null) return false
  if ("code" in error && (error.code === 22 || error.code === 1014)) return true
  const message = "message" in error && !(error instanceof DOMException) ? error.message : ""
  return /quota/i.test(`${"name" in error ? error.name : ""} ${message}`)
}

/** A cache that drops the texts that were used least recently when it gets too large. */
function createCache() {
  const texts = new Map<string, string>()
  const bytesOf = (text = "") => text.length * 2
  let bytes = 0

  function remove(name: string) {
    bytes -= bytesOf(texts.get(name))
    texts.delete(name)
  }

  function set(name: string, text: string) {
    remove(name)
    if (bytesOf(text) > CACHE_MAX_BYTES) return
    texts.set(name, text)
    bytes += bytesOf(text)
    for (const oldest of texts.keys()) {
      if (bytes <= CACHE_MAX_BYTES) return
      remove(oldest)
    }
  }

  return { get: (name: string) => texts.get(name) ?? null, names: () => [...texts.keys()], set, delete: remove }
}
