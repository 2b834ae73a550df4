/*
 * Opens two Solid roots in place of tabs and compares what both read after one of them changes the
 * ratio, after that one is closed, and after storage events arrive.
 */
import { createRoot } from "solid-js"
import { expect, onTestFinished, test } from "vitest"
import { createLatexSplitPreference } from "#renderer/latex/toolbar/view/split.ts"

const RATIO_KEY = "quorvel.latex.split.ratio"
/**
 * The returned close disposes the root, which runs its cleanups as a closing tab would.
 */
const openTab = () => createRoot((close) => ({ ...createLatexSplitPreference(), close }))
/**
 * Dispatched by hand, since browsers don't send this event to the window that wrote.
 */
const otherWindowWrites = (key: string | null, newValue: string | null) =>
  dispatchEvent(new StorageEvent("storage", { key, newValue }))

test("all tabs and windows share one split, and closing the tab during a drag still stores it", () => {
  onTestFinished(() => localStorage.removeItem(RATIO_KEY))
  const one = openTab()
  const other = openTab()
  for (const ratio of [0.2, 0.8, 0.81, 0.19, NaN]) one.setRatio(ratio)
  expect([other.ratio(), localStorage.getItem(RATIO_KEY)]).toEqual([0.8, null])
  one.close()
  expect(localStorage.getItem(RATIO_KEY)).toBe("0.8")

  otherWindowWrites(RATIO_KEY, "0.3")
  otherWindowWrites("quorvel.latex.split.layout", "vertical")
  expect([other.ratio(), other.layout()]).toEqual([0.3, "vertical"])
  // A null key is what localStorage.clear() reports.
  otherWindowWrites(null, null)
  expect([other.ratio(), other.layout()]).toEqual([0.5, undefined])
})
