/*
 * Drives the tracker with fake timers and looks at what it writes and publishes. Each step goes on
 * from the recorded state that the previous one left, so their order matters.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { createWritingSelection } from "#desktop/workbench/writing-page/selection/tracker.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test("a document is recorded once, if it stays visible, and none is recorded if it can't be read", async () => {
  const select = vi.fn(async (id: string | null) => id !== "无权限")
  const publish = vi.fn()
  const load = async (id: string) => ({ title: `《${id}》`, project_id: "p" })
  const { update } = createWritingSelection({ load, select, publish })
  async function show(...ids: (string | undefined)[]) {
    select.mockClear()
    for (const id of ids) update(id)
    await vi.advanceTimersByTimeAsync(300)
    return select.mock.calls.flat()
  }
  expect(await show("甲", undefined, "乙")).toEqual(["乙"])
  expect(publish.mock.lastCall).toEqual([{ documentID: "乙", projectID: "p", title: "《乙》" }])
  expect(await show("甲", "乙")).toEqual([])
  // The refused document is followed by a write of null, which succeeds and becomes the recorded
  // state. The next update, to no document, therefore writes nothing.
  expect(await show("无权限")).toEqual(["无权限", null])
  expect(publish.mock.lastCall).toEqual([{ documentID: null, title: "" }])
  expect(await show(undefined)).toEqual([])
})
