/*
 * Runs a whole drag against a fake debugger under fake timers, and checks that the mouse button is
 * released at the end, whether the page is merely slow or stops answering at the press.
 */
import { EventEmitter } from "node:events"
import type { WebContents } from "electron"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { dragPointer } from "#desktop/browser/automation/input.ts"
import { sleep } from "#desktop/browser/automation/wait.ts"

/** A window that doesn't have the focus. */
function openWindow() {
  const state = { webContents: new EventEmitter(), isDestroyed: () => false, isFocused: () => false }
  return Object.assign(new EventEmitter(), state)
}
// Vitest moves this call above the imports. openWindow can still be used, since function
// declarations are hoisted.
vi.mock("electron", () => ({ BrowserWindow: { fromWebContents: openWindow } }))
beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test.each([
  ["a page that takes a second for each event gets the whole drag", "nothing", "done"],
  ["a page that hangs is left with the mouse button released", "mousePressed", "浏览器操作超时，请重新读取当前页面"]
])("%s", async (_case, hangsAt, expected) => {
  const events: string[] = []
  // Commands without a type, such as the one that switches drag interception off, aren't recorded,
  // so the release can be the last event.
  const sendCommand = (_method: string, { type }: { type?: string }) => {
    if (type) events.push(type)
    return type === hangsAt ? new Promise(() => {}) : sleep(1000)
  }
  const protocol = Object.assign(new EventEmitter(), { isAttached: () => true, sendCommand })
  const page = { debugger: protocol } as unknown as WebContents
  const dragging = dragPointer(page, { x: 0, y: 0 }, { x: 9, y: 9 }, new AbortController().signal)
  // The rejection is handled at once, as it occurs while the timers advance, before the outcome is
  // awaited.
  const outcome = dragging.then(
    () => "done",
    ({ message }: Error) => message
  )
  await vi.advanceTimersByTimeAsync(60_000)
  expect([await outcome, events.at(-1)]).toEqual([expected, "mouseReleased"])
})
