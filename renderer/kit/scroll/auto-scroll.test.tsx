/*
 * Tests following, pausing and resuming in a laid-out list, with wheel and key input where the
 * browser's own scrolling matters. `openTimeline` mounts the list and returns the controls that
 * each test uses to grow it, end the work or measure the distance from its end. Some tests replace
 * only the clock or the timers, so that frames and resize observers keep running. Others call
 * `handleScroll` directly, to put a scroll event before the resize observer has reacted.
 */
import { createSignal } from "solid-js"
import { afterEach, expect, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { artifactScrollEvent, type AutoScroll, createAutoScroll } from "#renderer/kit/scroll/auto-scroll.ts"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { mouse, waitForFrames } from "#renderer/test/pointer.ts"

afterEach(() => void vi.useRealTimers())

/**
 * The list is 400 high with 2000 of content, so it starts at an offset of 1600. The small sticky
 * area in its corner scrolls by itself and stays in view at any offset.
 */
async function openTimeline() {
  const [working, setWorking] = createSignal(true)
  const [height, setHeight] = createSignal(2000)
  const interacted = vi.fn()
  let auto!: AutoScroll
  let list!: HTMLElement
  await mount(() => {
    auto = createAutoScroll({ working, onUserInteracted: interacted })
    return (
      <ScrollView
        style={{ height: "400px" }}
        viewportRef={(element) => auto.scrollRef((list = element))}
        onScroll={auto.handleScroll}
      >
        <div ref={auto.contentRef} style={{ height: `${height()}px` }}>
          <div
            data-scrollable
            style={{
              position: "sticky",
              top: 0,
              width: "100px",
              height: "100px",
              overflow: "auto",
              "overscroll-behavior": "contain"
            }}
          >
            <div style={{ height: "500px" }} />
          </div>
        </div>
      </ScrollView>
    )
  })
  const distance = () => list.scrollHeight - list.clientHeight - list.scrollTop
  /** Returns the distance from the bottom in each frame. */
  async function stream(count: number) {
    const distances: number[] = []
    for (let step = 0; step < count; step++) {
      setHeight((before) => before + 37)
      await waitForFrames(1)
      // Resize observers run after the frame callbacks, so measuring inside the frame would miss
      // the correction. The timeout waits until that frame is done.
      await new Promise((painted) => setTimeout(painted))
      distances.push(distance())
    }
    return distances
  }
  await expect.poll(distance).toBe(0)
  // Wheel input goes to whatever is under the pointer.
  await mouse.move(list)
  return { auto, list, distance, stream, setWorking, setHeight, interacted }
}

test("a growing reply is at the bottom in every frame, until the user scrolls up by one notch", async () => {
  const { auto, list, distance, stream, interacted } = await openTimeline()
  expect(new Set(await stream(50))).toEqual(new Set([0]))

  // The wheel competes with growth in the same frames, and following must not pull the list back
  // down.
  await Promise.all([mouse.wheel(-120), stream(30)])
  const reading = list.scrollTop
  await stream(5)
  expect([auto.userScrolled(), list.scrollTop, list.style.overflowAnchor]).toEqual([true, reading, "auto"])
  expect(interacted).toHaveBeenCalledOnce()

  // The extra 100 makes sure that the end is reached despite rounding.
  await mouse.wheel(distance() + 100)
  await expect.poll(auto.userScrolled).toBe(false)
  expect((await stream(5)).at(-1)).toBe(0)
})

test("a paused list stays at its end when it becomes shorter, and still doesn't follow new content", async () => {
  const { auto, list, distance, stream } = await openTimeline()
  // Without a line to show, this only pauses at the current offset.
  auto.pauseForUnfolding()
  list.parentElement!.style.height = "250px"
  await expect.poll(() => [list.clientHeight, distance()]).toEqual([250, 0])
  await stream(3)
  // The end was kept while the list shrank, but the three steps of growth are left below it: 111
  // pixels.
  expect([auto.userScrolled(), distance()]).toEqual([true, 3 * 37])
})

test("scrolling up by a few pixels, or by key, stops following; scrolling a nested area doesn't", async () => {
  const { auto, list, distance, stream } = await openTimeline()
  // This point is over the nested area, whose wheel movement must not count as the list's.
  await mouse.move({ x: 50, y: 50 })
  await mouse.wheel(-120)
  expect(await stream(3)).toEqual([0, 0, 0])

  list.focus()
  await Promise.all([userEvent.keyboard("{PageUp}"), stream(20)])
  expect(distance()).toBeGreaterThan(300)

  auto.resume()
  await waitForFrames(2)
  // A scripted wheel event doesn't scroll, so the offset is changed by hand. Four pixels are still
  // within the bottom threshold of 10, yet following must not resume.
  list.dispatchEvent(new WheelEvent("wheel", { deltaY: -4 }))
  list.scrollTop -= 4
  await waitForFrames(2)
  expect(auto.userScrolled()).toBe(true)
})

test.each([
  [1400, false],
  [1600, true]
])("a scroll event at the target of the last jump, %i ms later, pauses following: %s", async (elapsed, paused) => {
  const { auto, setHeight } = await openTimeline()
  vi.useFakeTimers({ toFake: ["performance"] })
  auto.scrollToBottom()
  // The end moves to 2600 while the list is still at 1600. `handleScroll` then runs before the
  // resize observer, so only the time since the jump decides whether this offset counts as the
  // user's.
  setHeight(3000)
  vi.advanceTimersByTime(elapsed)
  auto.handleScroll()
  expect(auto.userScrolled()).toBe(paused)
})

test("a scroll event caused by zooming, which comes before the resize event, keeps the end in view", async () => {
  const { auto, list, distance } = await openTimeline()
  vi.useFakeTimers({ toFake: ["performance"] })
  auto.scrollToBottom()
  vi.advanceTimersByTime(1600)
  list.parentElement!.style.height = "300px"
  // At 1600 ms the jump is too old to explain the event. The changed height of the list does, so
  // it follows instead of pausing.
  auto.handleScroll()
  expect([auto.userScrolled(), distance()]).toEqual([false, 0])
})

test("growth is followed for a moment after the work has ended, and no longer", async () => {
  const { distance, setHeight, setWorking } = await openTimeline()
  // Must come before the work ends, or the settling timer would run in real time.
  vi.useFakeTimers({ toFake: ["setTimeout"] })
  setWorking(false)
  // The timer lasts 300 ms. Growth at 200 ms is followed, but at 400 ms the added 100 pixels stay
  // below the view.
  for (const [height, left] of [
    [2100, 0],
    [2200, 100]
  ] as const) {
    vi.advanceTimersByTime(200)
    setHeight(height)
    await waitForFrames(3)
    expect(distance()).toBe(left)
  }
})

test("content that is unfolded in a list with room to spare grows downwards, and only later growth is followed again", async () => {
  const { auto, distance, setHeight } = await openTimeline()
  const growth = async (...heights: number[]) => {
    for (const height of heights) {
      setHeight(height)
      await waitForFrames(3)
    }
    return distance()
  }
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  await growth(200)
  auto.pauseForUnfolding()
  // At 250 the content still fits, which would normally end the pause, but unfolding keeps it. At
  // 900, the 500 pixels beyond the list's 400 stay below.
  expect(await growth(250, 900)).toBe(500)

  await growth(200)
  auto.pauseForUnfolding()
  await growth(250)
  // Ends the unfolding. The content fits at that moment, so the pause ends too and the next growth
  // is followed.
  vi.advanceTimersByTime(1000)
  expect(await growth(900)).toBe(0)
})

test("the wheel movement of a preview pauses following and scrolls the list, and following resumes at the bottom", async () => {
  const { auto, list, distance } = await openTimeline()
  // In order: an invalid delta is ignored, 0 pauses without moving, -300 scrolls up, and 500
  // overshoots to the end, where following resumes.
  const states = [Number.NaN, 0, -300, 500].map((delta) => {
    list.firstElementChild?.dispatchEvent(new CustomEvent(artifactScrollEvent, { bubbles: true, detail: { delta } }))
    return `${auto.userScrolled()} ${distance()}`
  })
  expect(states).toEqual(["false 0", "true 0", "true 300", "false 0"])
})

test("following and navigation wait for a correction, and scrolling by the user overrides all of them", async () => {
  const { auto, list, distance, stream } = await openTimeline()
  const first = auto.beginCorrection()
  // Growth adds up while the correction runs, and ending it catches up at once.
  expect(await stream(2)).toEqual([37, 74])
  first.end()
  expect(distance()).toBe(0)

  const second = auto.beginCorrection()
  let message = 100
  auto.navigate(() => message)
  // The target is read when the correction ends, so the list goes to 500 and not to 100.
  message = 500
  expect(distance()).toBe(0)
  second.end()
  expect(list.scrollTop).toBe(500)

  const third = auto.beginCorrection()
  auto.navigate(() => 0)
  // Cancels the waiting jump to 0: the list moves from 500 to 450 and stays under the user's
  // control.
  await mouse.wheel(-50)
  await expect.poll(() => list.scrollTop).toBe(450)
  // 450 and 600 give 1050, and the next wheel movement leaves 1000. After that the correction may
  // not scroll any more, and ending it changes nothing.
  expect(third.scrollBy(600)).toBe(true)
  await mouse.wheel(-50)
  await expect.poll(() => list.scrollTop).toBe(1000)
  expect(third.scrollBy(50)).toBe(false)
  third.end()
  expect(list.scrollTop).toBe(1000)
})
