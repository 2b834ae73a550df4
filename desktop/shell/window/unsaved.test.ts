/*
 * Uses fake timers to check that savers which fail late hold up the first call but not the second.
 */
import type { BrowserWindow } from "electron"
import { expect, onTestFinished, test, vi } from "vitest"
import { registerSaver, saveUnsavedTexts } from "#desktop/shell/window/unsaved.ts"

test("text that can't be saved delays a quit only once, however long the windows take to close", async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const windows = [4000, 10_000].map((ms) => ({ ms }) as unknown as BrowserWindow)
  const failLate = (window: BrowserWindow) =>
    new Promise((_, reject) => setTimeout(reject, Number(Reflect.get(window, "ms"))))
  registerSaver(failLate)
  const saving = saveUnsavedTexts(windows)
  await vi.advanceTimersByTimeAsync(10_000)
  await saving
  // Undefined, instead of a promise, means there is nothing to wait for.
  expect(saveUnsavedTexts(windows)).toBeUndefined()
})
