/*
 * Tests the relay with plain objects as windows and an array that records the emitted events. The
 * relay creates each request ID itself, so the tests read it from the recorded event and pass it
 * to `complete`, as an answer would. The second test uses fake timers, so the 30 seconds take no
 * real time.
 */
import { expect, test, vi } from "vitest"
import type { WorkspaceTabEvent } from "#common/bridge/tabs.ts"
import { createWritingSelectionRelay } from "#desktop/workbench/writing-page/selection/relay.ts"

const instruction = {
  instruction: "润色",
  selection: { documentId: "d", block_id: "b", block_text: "热岛", text: "热岛", char_start: 0, char_end: 2 }
}

function setUp() {
  const told: { window: object; event: WorkspaceTabEvent }[] = []
  const page = { isShown: true }
  const relay = createWritingSelectionRelay<object>({
    load: async () => ({ updated_at: "2026" }),
    emit: (window, event) => void told.push({ window, event }),
    isCurrent: () => page.isShown
  })
  const requestID = (index: number) => told[index]?.event.selectionInput?.requestID ?? ""
  return { relay, told, page, requestID }
}

test("a window has one pending instruction, which only its own page can complete", async () => {
  const { relay, told, page, requestID } = setUp()
  const first = {}
  const second = {}
  const sent = relay.submit(first, "t", "d", instruction)
  // Refused while the first call is still loading the document, because `submit` registers the
  // window before its first `await`.
  expect(await relay.submit(first, "t", "d", instruction)).toBe(false)
  const other = relay.submit(second, "t", "d", instruction)
  await expect.poll(() => told).toHaveLength(2)

  relay.complete(second, requestID(0), true)
  relay.complete(second, requestID(1), false)
  // The user has switched to another tab, but the conversation has accepted the instruction.
  page.isShown = false
  relay.complete(first, requestID(0), true)
  expect([await sent, await other]).toEqual([true, false])
  // Refused because the tab is hidden now; the finished instruction no longer blocks the window.
  expect(await relay.submit(first, "t", "d", instruction)).toBe(false)
  expect(told).toHaveLength(2)
})

test("an instruction fails after 30 seconds without an answer", async () => {
  vi.useFakeTimers()
  const { relay, told, requestID } = setUp()
  const window = {}
  const sent = relay.submit(window, "t", "d", instruction)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await sent).toBe(false)
  relay.complete(window, requestID(0), true)
  void relay.submit(window, "t", "d", instruction)
  // Lets `load` settle without moving the clock. The second event shows that the timeout has freed
  // the window.
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toHaveLength(2)
  vi.useRealTimers()
})
