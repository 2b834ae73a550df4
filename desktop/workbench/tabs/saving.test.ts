/*
 * Runs the page saver with a fake page and fake timers, to pin down the millisecond at which a
 * pending save gives up.
 */
import { EventEmitter } from "node:events"
import type { WebContents } from "electron"
import { expect, onTestFinished, test, vi } from "vitest"
import { FROM_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"
import { createPageSaver } from "#desktop/workbench/tabs/saving.ts"

test.each([
  ["hangs", "", 10_000],
  ["takes its time", FROM_PAGE.saving, 300_000]
])(
  "saving fails after a time limit, which is longer for a slow page than for one that hangs: it %s",
  async (_, answer, timeoutMs) => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const ipc = new EventEmitter()
    // Answers in a microtask, because the saver stores its request only after `send` has returned.
    // An immediate answer would find no request to match.
    const send = (_channel: string, requestID: string) => queueMicrotask(() => ipc.emit(answer, {}, requestID))
    const page = Object.assign(new EventEmitter(), { ipc, send, isDestroyed: () => false, isCrashed: () => false })
    const settled = vi.fn()
    void createPageSaver(page as unknown as WebContents)
      .save(300_000)
      .then(settled)
    // A `saving` answer stops the timer of 10,000 ms, so only the 300,000 ms passed to `save`
    // still apply.
    await vi.advanceTimersByTimeAsync(timeoutMs - 1)
    expect(settled).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(settled).toHaveBeenCalledExactlyOnceWith(false)
  }
)
