/*
 * Checks a stored signal through local storage, where each further `open()` reads the key afresh
 * and so stands for a restart.
 */
import { createRoot } from "solid-js"
import { expect, onTestFinished, test } from "vitest"
import { createStoredSignal } from "#renderer/platform/storage/stored-signal.ts"

const KEY = "test.direction"
/**
 * Runs a pending write at once, which would otherwise wait 150 ms for its timer.
 */
const writeNow = () => dispatchEvent(new Event("pagehide"))
const open = () => createRoot(() => createStoredSignal(KEY, (value) => (value === "vertical" ? value : undefined)))

test("a stored value is the same in all windows, survives a restart, and can be plain text", () => {
  onTestFinished(() => localStorage.removeItem(KEY))
  localStorage.setItem(KEY, "vertical")
  const [value, store] = open()
  expect(value()).toBe("vertical")
  store(undefined)
  writeNow()
  expect([value(), localStorage.getItem(KEY), open()[0]()]).toEqual([undefined, null, undefined])
  store("vertical")
  writeNow()
  expect(open()[0]()).toBe("vertical")

  // Another window clears the storage.
  localStorage.removeItem(KEY)
  // A page gets no storage event for its own removal, so the test sends one.
  dispatchEvent(new StorageEvent("storage", { key: null }))
  expect(value()).toBeUndefined()
})
