/*
 * Moves a hand-set clock, so that eviction and expiry happen at exact times.
 */
import { expect, test } from "vitest"
import { createScopedCache } from "#renderer/state/scoped-cache.ts"

test("the least recently used and the expired value are disposed, and peeking doesn't count as use", () => {
  let time = 0
  const disposed: string[] = []
  const dispose = (_: object, key: string) => void disposed.push(key)
  const cache = createScopedCache(() => ({}), { maxEntries: 2, ttlMs: 1000, now: () => time, dispose })
  const first = cache.get("a")
  cache.get("b")
  expect(cache.get("a")).toBe(first)
  cache.peek("b")
  time = 1
  cache.get("c")
  expect(disposed).toEqual(["b"])
  // "a" was last used at 0 and is exactly 1000 ms old, which counts as expired. "c" is 999 ms old.
  time = 1000
  expect(cache.get("a")).not.toBe(first)
  expect(disposed).toEqual(["b", "a"])
})
