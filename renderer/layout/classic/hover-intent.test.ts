/*
 * Checks with fake timers when `createAim` opens another item's flyout at once and when it waits
 * 250 ms. The tests feed pointer positions to a list with a fixed rectangle, then look at the
 * `activate` mock before and after the time has passed. The mock also changes the active item, so
 * later steps of a test see the flyout as switched.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest"
import { createAim } from "#renderer/layout/classic/hover-intent.ts"

beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

/** A list of 60 by 400 pixels whose item "一" has its flyout open. */
function startList() {
  const state = { active: "一" as string | undefined, enabled: true }
  const activate = vi.fn((id: string) => void (state.active = id))
  const list = document.createElement("div")
  list.getBoundingClientRect = () => new DOMRect(0, 100, 60, 400)
  const aim = createAim({
    enabled: () => state.enabled,
    active: () => state.active,
    el: () => list,
    onActivate: activate
  })
  const at = (x: number, y: number) => new MouseEvent("pointermove", { clientX: x, clientY: y })
  return { state, activate, aim, at }
}

// With the tolerance of 80, the flyout's near corners count as lying at y = 20 and y = 580. From
// (20, 120) to (30, 130), the slopes to them go from -2.5 and 11.5 to about -3.7 and 15, so the
// angle grows and the flyout waits. Straight down to (20, 150), the lower slope shrinks to 10.75,
// so it opens at once.
test.each([
  {
    way: "down the list",
    path: [
      [20, 120],
      [20, 150]
    ],
    waits: false
  },
  {
    way: "towards the flyout",
    path: [
      [20, 120],
      [30, 130]
    ],
    waits: true
  },
  {
    way: "along the right edge",
    path: [
      [45, 120],
      [45, 150]
    ],
    waits: true
  },
  {
    way: "to the left",
    path: [
      [40, 120],
      [30, 130]
    ],
    waits: false
  },
  {
    way: "from the right edge inwards",
    path: [
      [60, 120],
      [20, 130]
    ],
    waits: false
  },
  {
    way: "from outside",
    path: [
      [20, 90],
      [30, 130]
    ],
    waits: false
  }
])("a pointer that moves $way: the next flyout waits: $waits", ({ path, waits }) => {
  const { activate, aim, at } = startList()
  const [[x1 = 0, y1 = 0] = [], [x2 = 0, y2 = 0] = []] = path
  aim.move(at(x1, y1))
  aim.enter("二", at(x2, y2))
  expect(activate).toHaveBeenCalledTimes(waits ? 0 : 1)
  vi.advanceTimersByTime(250)
  expect(activate).toHaveBeenCalledExactlyOnceWith("二")
})

test("a delayed flyout opens only for the item on which the pointer still rests, and the first one at once", () => {
  const { state, activate, aim, at } = startList()
  aim.move(at(20, 120))
  aim.enter("二", at(30, 130))
  aim.leave("二")
  vi.advanceTimersByTime(250)
  expect(activate).not.toHaveBeenCalled()

  // This call starts a delay at (32, 132). The request after it finds the pointer at that same
  // position, so it opens the flyout without waiting.
  aim.enter("三", at(32, 132))
  aim.request("三")
  expect(activate).toHaveBeenCalledExactlyOnceWith("三")

  // Without an active item, no delay is considered, even 10 pixels from the right edge.
  aim.reset()
  state.active = undefined
  aim.enter("一", at(50, 120))
  expect(activate).toHaveBeenLastCalledWith("一")
})
