/*
 * Replays closing and quitting in different orders on a registry with two windows, and checks
 * which ids stay stored.
 */
import { afterEach, expect, test, vi } from "vitest"
import { createWindowRegistry } from "#desktop/shell/window/registry.ts"

afterEach(() => vi.useRealTimers())

// In `a, b, quit` both stay, because closing the last window clears the pending ids.
test.each([
  ["a, wait", ["b"]],
  ["a, quit, b", ["b"]],
  ["a, wait, b, quit", ["b"]],
  ["quit, a, b", ["a", "b"]],
  ["a, b, quit", ["a", "b"]]
])("after closing %s the next start opens %j", (steps, kept) => {
  vi.useFakeTimers()
  // Neither entry is a valid id, so both must vanish.
  let stored: unknown = ["", 1]
  const cleaned: string[] = []
  const registry = createWindowRegistry({
    read: () => stored,
    write: (ids) => (stored = ids),
    cleanUp: (id) => cleaned.push(id)
  })
  for (const id of ["a", "b"]) registry.register(id, {})
  // The added `wait` lets any pending delay run out.
  for (const step of [...steps.split(", "), "wait"]) {
    if (step === "wait") vi.runAllTimers()
    else if (step === "quit") registry.setQuitting()
    else registry.closed(step)
  }
  expect([stored, cleaned]).toEqual([kept, kept.includes("a") ? [] : ["a"]])
})
