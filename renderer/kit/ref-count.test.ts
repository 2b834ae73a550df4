/*
 * Checks through separate reactive roots that a shared object lives exactly as long as its
 * holders.
 */
import { createRoot } from "solid-js"
import { expect, test, vi } from "vitest"
import { createRefCountMap } from "#renderer/kit/ref-count.ts"

/**
 * Acts as one owner: `release` disposes the root and runs the cleanups registered by `acquire`.
 */
const hold = <Item>(acquire: () => Item) => createRoot((release) => ({ item: acquire(), release }))

test("owners share one object until the last is disposed, and an owner whose creation failed releases nothing", () => {
  // Only the first call throws, as "{" is incomplete JSON.
  const create = vi.fn((key: string) => ({ key })).mockImplementationOnce(() => JSON.parse("{"))
  const remove = vi.fn()
  const acquire = createRefCountMap(create, remove, (key) => key.toLowerCase())
  const failed = hold(() => expect(() => acquire("a")).toThrow())
  const first = hold(() => acquire("A"))
  const second = hold(() => acquire("a"))
  expect(second.item).toBe(first.item)

  failed.release()
  first.release()
  expect(remove).not.toHaveBeenCalled()
  second.release()
  // "A" and "a" share the identity "a", which `remove` receives.
  expect(remove.mock.calls).toEqual([["a", first.item]])
  expect(hold(() => acquire("a")).item).not.toBe(first.item)
})
