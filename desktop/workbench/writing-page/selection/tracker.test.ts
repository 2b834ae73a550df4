import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { createWritingSelection } from "#desktop/workbench/writing-page/selection/tracker.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test("only a document that stays on screen is recorded, once, and one that can't be read leaves none", async () => {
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
  expect(await show("无权限")).toEqual(["无权限", null])
  expect(publish.mock.lastCall).toEqual([{ documentID: null, title: "" }])
  expect(await show(undefined)).toEqual([])
})
