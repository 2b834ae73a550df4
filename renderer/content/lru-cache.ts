/** A least-recently-used cache of at most `limit` entries. */
export function createLRUCache<Value>(limit: number) {
  const entries = new Map<string, Value>()

  function set(key: string, value: Value) {
    // Setting an existing key keeps its old place in a Map, so it is deleted first to move to the
    // end, as the newest.
    entries.delete(key)
    entries.set(key, value)
    const [oldest] = entries.keys()
    if (oldest !== undefined && entries.size > limit) entries.delete(oldest)
    return value
  }

  function get(key: string) {
    const value = entries.get(key)
    // A stored undefined counts as a miss.
    return value === undefined ? undefined : set(key, value)
  }

  return { get, set }
}
