/*
 * Mounts display components in a real page and checks what they show as their input changes.
 * `show` renders a view and returns its outermost marked element, while `own` runs a primitive in
 * a reactive root; both dispose of it when the test ends, so the next query can't find a leftover.
 * Delays and springs are stepped with faked timers, whereas tests that wait for observers or
 * pictures keep real time and poll.
 */
import { createRoot, createSignal, type JSX } from "solid-js"
import { render } from "solid-js/web"
import { expect, onTestFinished, test, vi } from "vitest"
import { Avatar } from "#renderer/kit/display/avatar.tsx"
import { createDelayedPending } from "#renderer/kit/display/loader.tsx"
import { ProgressCircle } from "#renderer/kit/display/progress-circle.tsx"
import { AnimatedNumber } from "#renderer/kit/display/text/animated-number.tsx"
import { NumberedName } from "#renderer/kit/display/text/numbered.tsx"
import { TextReveal } from "#renderer/kit/display/text/reveal.tsx"
import { TextShimmer } from "#renderer/kit/display/text/shimmer.tsx"
import { useSpring } from "#renderer/kit/spring.ts"
import { showMotion } from "#renderer/test/motion.ts"

showMotion()

test("a loader shows only after an uninterrupted wait", () => {
  fakeTime()
  const [waiting, setWaiting] = createSignal(1)
  const visible = own(() => createDelayedPending(() => waiting() > 0))
  const after = (ms: number, count: number) => {
    setWaiting(count)
    vi.advanceTimersByTime(ms)
    return visible()
  }
  // The delay is 300 ms. Two waits of 250 ms don't add up, because the zero between them clears
  // the timer. Going from 1 to 2 doesn't restart it, since the condition stays true, so 250 + 50
  // ms is enough. The last wait starts from nothing again.
  expect([after(250, 1), after(0, 0), after(250, 1), after(50, 2), after(0, 0), after(250, 1)]).toEqual([
    false,
    false,
    false,
    true,
    false,
    false
  ])
})

test("a shimmer runs a moment longer than its work, and then stops its animation", () => {
  fakeTime()
  const [active, setActive] = createSignal(true)
  const text = show(() => <TextShimmer text="正在查阅" active={active()} />)
  const runsAfter = (ms: number, value: boolean) => {
    setActive(value)
    vi.advanceTimersByTime(ms)
    // `getAnimations` also lists transitions, so only an animation from the stylesheet counts as
    // running.
    return text.getAnimations().some((one) => one instanceof CSSAnimation)
  }
  // The animation outlasts the work by 220 ms. Becoming active again cancels the first countdown
  // after 200 ms; the second one reaches 200 + 20 ms, because setting false twice doesn't restart
  // it.
  expect([runsAfter(200, false), runsAfter(100, true), runsAfter(200, false), runsAfter(20, false)]).toEqual([
    true,
    true,
    true,
    false
  ])
})

// Cells are listed from the last digit to the first, as the strips are rendered. From 19 to 20,
// the 9 rests on cell 19 and rolls on to 20 instead of back to 10, and the 1 goes from 11 to 12. A
// digit that is new, like the 1 of 10, starts at rest on 11. NaN counts as 0, 2.5 becomes 3 and -3
// becomes 0.
test.for([
  [19, 20, [20, 12]],
  [20, 19, [9, 11]],
  [9, 10, [20, 11]],
  [Number.NaN, 2.5, [13]],
  [1, -3, [10]]
] as const)("from %d to %d the digits roll to the cells %j", ([from, to, cells]) => {
  const [value, setValue] = createSignal<number>(from)
  const counter = show(() => <AnimatedNumber value={value()} />)
  setValue(to)
  expect(offsets(counter)).toEqual(cells)
})

test("a counter that changes faster than it can roll stays within its strip of digits", () => {
  const [value, setValue] = createSignal(0)
  const counter = show(() => <AnimatedNumber value={value()} />)
  for (let next = 1; next <= 47; next++) setValue(next)
  // No transition can end during the loop, so the last digit climbs from cell 10 to 29 at 19, and
  // returns to 10 at 20 instead of leaving the strip. A cell past the end would give false here.
  expect(offsets(counter).map((cell) => cell < 30 && cell % 10)).toEqual([7, 4])
  expect(counter.textContent).toBe("47")
})

test("revealed text is appended while it grows, replaced otherwise, and the line never becomes narrower", async () => {
  const [text, setText] = createSignal("核对")
  const line = show(() => <TextReveal text={text()} duration={30} />)
  const leaving = () => line.querySelector("[data-leaving]")?.getAttribute("data-leaving")
  setText("核对参考文献")
  expect(leaving()).toBeUndefined()
  // The width is measured by an observer and set a frame later, hence the poll.
  await expect.poll(() => Number.parseFloat(line.style.width)).toBeCloseTo(78, 0)
  setText("编译")
  expect([leaving(), line.textContent]).toEqual(["核对参考文献", "编译"])
  await expect.poll(leaving).toBeUndefined()
  expect(line.offsetWidth).toBe(78)
})

test("a truncated name still shows its number", () => {
  // The empty `data-component` makes `show` return this row instead of the name inside it.
  const row = show(() => (
    <div data-component="" style={{ width: "120px", overflow: "hidden" }}>
      <NumberedName name="城市湿地里的苍鹭怎样觅食 (2)" />
    </div>
  ))
  const number = [...row.querySelectorAll("span")].at(-1)!
  expect([row.textContent, number.textContent]).toEqual(["城市湿地里的苍鹭怎样觅食 (2)", " (2)"])
  // Clipping doesn't change a bounding rectangle, so a number pushed out of view would end to the
  // right of the row.
  expect(number.getBoundingClientRect().right).toBeLessThanOrEqual(row.getBoundingClientRect().right)
})

test("a spring reaches its target without overshooting, stops its timer, and jumps when the key changes", () => {
  fakeTime()
  const [goal, setGoal] = createSignal({ target: 0, key: "a" })
  const value = own(() =>
    useSpring(
      () => goal().target,
      { visualDuration: 0.3 },
      () => goal().key
    )
  )
  setGoal({ target: 1, key: "a" })
  const path = Array.from({ length: 60 }, () => vi.advanceTimersToNextFrame() && value())
  // A path that equals its sorted copy never falls, and as it ends at 1, it never exceeded 1
  // either.
  expect(path).toEqual(path.toSorted((a, b) => a - b))
  expect([path[2]! < 0.5, path[18]! > 0.9, path.at(-1), vi.getTimerCount()]).toEqual([true, true, 1, 0])
  setGoal({ target: 5, key: "b" })
  expect(value()).toBe(5)
})

// With the default stroke of 3, the radius is 6.5 and the outline 40.8407 long. At 25 percent,
// three quarters of it stay open; 150 is held at 100, and NaN counts as 0.
test.for([
  [25, 30.6305],
  [150, 0],
  [Number.NaN, 40.8407]
] as const)("at %d percent, %d of the circle's outline is left open", ([percentage, open]) => {
  const arc = show(() => <ProgressCircle percentage={percentage} />).lastElementChild
  expect(Number(arc?.getAttribute("stroke-dashoffset"))).toBeCloseTo(open, 3)
})

test("an avatar whose picture fails shows a whole first character, and a later picture replaces it", async () => {
  const [src, setSrc] = createSignal("data:image/png,broken")
  // The first character takes two UTF-16 units, so cutting the string after one unit would show
  // half of it.
  const avatar = show(() => <Avatar fallback="𠮷田" src={src()} />)
  await expect.poll(() => avatar.textContent).toBe("𠮷")
  setSrc("data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=")
  await expect.poll(() => avatar.querySelector("img")?.naturalWidth).toBeGreaterThan(0)
})

function show(view: () => JSX.Element) {
  onTestFinished(render(view, document.body))
  return document.body.querySelector<HTMLElement>("[data-component]")!
}

const own = <Value,>(create: () => Value) =>
  createRoot((dispose) => {
    onTestFinished(dispose)
    return create()
  })

/**
 * Call this before creating what is tested: a timer already started on the real clock isn't moved
 * by `advanceTimersByTime`.
 */
function fakeTime() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
}

/**
 * Strips at rest match as well, because their attribute is present with the value "false".
 */
const offsets = (counter: HTMLElement) =>
  Array.from(counter.querySelectorAll<HTMLElement>("[data-animating]"), (strip) =>
    Number(strip.style.getPropertyValue("--animated-number-offset"))
  )
