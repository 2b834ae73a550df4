/** A cache that drops its oldest entries when their total size exceeds `maxSize`. */
export function makeSizeLimitedMap<Value>(maxSize: number) {
  const entries = new Map<string, { readonly value: Value; readonly size: number }>()
  let total = 0

  const remove = (key: string) => {
    total -= entries.get(key)?.size ?? 0
    entries.delete(key)
  }

  return {
    get: (key: string) => entries.get(key)?.value,
    set: (key: string, value: Value, size: number) => {
      remove(key)
      entries.set(key, { value, size })
      total += size
      for (const oldest of entries.keys()) if (total > maxSize) remove(oldest)
    },
    remove,
    clear: () => {
      entries.clear()
      total = 0
    }
  }
}
