interface ScopedCacheOptions<Value> {
  ttlMs?: number
  maxEntries?: number
  dispose?: (value: Value, key: string) => void
  now?: () => number
}

/**
 * Creates a value on its first use. Disposes it when it has expired, or if it is the least recently used of too many.
 */
export function createScopedCache<Value>(create: (key: string) => Value, options: ScopedCacheOptions<Value> = {}) {
  const { ttlMs = Infinity, maxEntries = Infinity, now = Date.now } = options
  const entries = new Map<string, { value: Value; usedAt: number }>()

  function get(key: string) {
    removeExpired()
    const { value } = entries.get(key) ?? { value: create(key) }
    entries.delete(key)
    entries.set(key, { value, usedAt: now() })
    for (const oldest of entries.keys()) if (entries.size > maxEntries) remove(oldest)
    return value
  }

  /** Does not count as a use. */
  function peek(key: string) {
    removeExpired()
    return entries.get(key)?.value
  }

  function remove(key: string) {
    const entry = entries.get(key)
    if (!entry) return undefined
    entries.delete(key)
    options.dispose?.(entry.value, key)
    return entry.value
  }

  function clear() {
    for (const key of entries.keys()) remove(key)
  }

  function removeExpired() {
    const time = now()
    for (const [key, entry] of entries) if (time - entry.usedAt >= ttlMs) remove(key)
  }

  return { get, peek, delete: remove, clear }
}
