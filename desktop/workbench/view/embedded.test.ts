import { EventEmitter } from "node:events"
import type { WebContents } from "electron"
import { expect, test, vi } from "vitest"
import { ERROR_ABORTED, onDocumentLoaded } from "#desktop/workbench/view/embedded.ts"

test("an error page doesn't count as a loaded document, but the page that stays after an aborted load does", () => {
  const page = new EventEmitter()
  const listener = vi.fn()
  onDocumentLoaded(page as WebContents, listener)
  const fail = (code: number, isMainFrame: boolean) => page.emit("did-fail-load", {}, code, "", "", isMainFrame)
  const countLoads = (before: () => void) => {
    before()
    page.emit("did-finish-load")
    return listener.mock.calls.length
  }
  expect(countLoads(() => page.emit("did-navigate"))).toBe(1)
  expect(countLoads(() => [fail(-105, false), fail(ERROR_ABORTED, true)])).toBe(2)
  expect(countLoads(() => fail(-105, true))).toBe(2)
  expect(countLoads(() => page.emit("did-navigate"))).toBe(3)
})
