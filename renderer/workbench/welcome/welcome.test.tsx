/*
 * Tests the choice of greeting, the schedule of its strokes, its repetitions and the sign-in
 * button. Tests that depend on the hour mount the screen through `openAt`, which replaces the
 * clock and the timers. The others call the plan directly or drive the screen through its props.
 */
import { createSignal } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { page } from "vitest/browser"
import type { Locale } from "#renderer/kit/language/texts.ts"
import { showMotion } from "#renderer/test/motion.ts"
import { mount } from "#renderer/test/platform.tsx"
import { greetingKey, writingPlan } from "#renderer/workbench/welcome/plan.ts"
import { WelcomeScreen } from "#renderer/workbench/welcome/screen.tsx"

showMotion()

/**
 * The clock must be replaced before mounting, because the screen reads the hour once. `strokes`
 * queries anew on each call, since a repetition replaces the paths.
 */
async function openAt(hour: number, locale: Locale = "zh") {
  // Months count from zero, so this is 2 March. Functions not listed in `toFake` stay real.
  vi.useFakeTimers({ now: new Date(2026, 2, 2, hour), toFake: ["Date", "setTimeout", "clearTimeout"] })
  onTestFinished(() => void vi.useRealTimers())
  const mounted = await mount(() => <WelcomeScreen ready busy={false} error={false} onStart={() => {}} />, { locale })
  const greeting = mounted.container.querySelector("h1")!
  return { ...mounted, greeting, strokes: () => [...greeting.querySelectorAll("path")] }
}

test.for([
  [0, 4, "night"],
  [5, 10, "morning"],
  [11, 12, "noon"],
  [13, 17, "afternoon"],
  [18, 23, "evening"]
] as const)(
  "from %i to %i o'clock the greeting is for the %s, and all its characters have strokes",
  async ([first, last, name]) => {
    // Checks both ends of each range, so a limit that is off by one fails here.
    expect([first, last].map(greetingKey)).toEqual([`quorvel.entry.${name}`, `quorvel.entry.${name}`])
    for (const locale of ["zh", "zht"] as const) expect((await openAt(first, locale)).strokes()).not.toEqual([])
  }
)

test("a stroke's duration depends on its length, and the next one starts after it", () => {
  const plan = writingPlan("上")!
  const times = plan.glyphs.flat().map(({ delay, duration }) => [delay.toFixed(3), duration.toFixed(3)].join(" "))
  // Each delay is the previous delay plus its duration plus 0.04: 0.350 + 0.226 + 0.04 = 0.616.
  // The end adds both gaps: 0.738 + 0.270 + 0.04 + 0.12 = 1.168.
  expect(times).toEqual(["0.350 0.226", "0.616 0.082", "0.738 0.270"])
  expect(plan.writeSeconds).toBeCloseTo(1.168, 3)
  // A stroke shorter than 240 units gets the minimum duration, as 240 / 3000 = 0.08.
  expect(writingPlan("深")!.glyphs[0]![0]!.duration).toBe(0.08)
  expect(writingPlan("上山")).toBeUndefined()
})

test("the greeting repeats a few times, then stops, and starts over when the window becomes visible again", async () => {
  const { greeting, strokes, unmount } = await openAt(9)
  expect(greeting).toHaveAccessibleName("早上好")
  // The three characters have 6, 3 and 6 strokes, so index 6 below is the first stroke of the
  // second character.
  expect(strokes()).toHaveLength(15)
  expect(strokes()[6]).toHaveAttribute("d", "M446 781 L462 775 L498 734 L493 159 L472 136")

  const [first] = strokes()
  // A repetition lasts 3 seconds longer than the writing. This stops 0.1 seconds before its end,
  // and the next 200 ms pass it.
  vi.advanceTimersByTime((writingPlan("早上好")!.writeSeconds + 2.9) * 1000)
  expect(first).toBeInTheDocument()
  vi.advanceTimersByTime(200)
  expect(first).not.toBeInTheDocument()

  vi.advanceTimersByTime(3 * 3_600_000)
  // The replaced timers don't drive CSS animations, so these are finished by hand before the
  // opacity is read.
  for (const animation of greeting.getAnimations({ subtree: true })) animation.finish()
  expect(vi.getTimerCount()).toBe(0)
  expect(getComputedStyle(greeting.firstElementChild!).opacity).toBe("1")
  expect(greeting).toHaveAccessibleName("早上好")

  // The test page is visible, so the event alone is enough to start over.
  document.dispatchEvent(new Event("visibilitychange"))
  expect(vi.getTimerCount()).toBe(1)
  unmount()
  expect(vi.getTimerCount()).toBe(0)
})

test("an English greeting is plain text", async () => {
  const { greeting, strokes } = await openAt(9, "en")
  expect(greeting).toHaveTextContent("Good morning")
  expect(strokes()).toEqual([])
})

test("the button starts one sign-in at a time, and a failure is shown beside it", async () => {
  const [phase, setPhase] = createSignal("checking")
  await mount(() => (
    <WelcomeScreen
      ready={phase() !== "checking"}
      busy={phase() === "busy"}
      error={phase() === "failed"}
      onStart={() => setPhase("busy")}
    />
  ))
  const start = page.getByRole("button", { name: "开始使用" })
  await expect.element(start).toBeDisabled()
  setPhase("ready")
  await start.click()
  await expect.element(page.getByRole("button", { name: "正在准备…" })).toBeDisabled()
  setPhase("failed")
  await expect.element(page.getByRole("alert")).toHaveTextContent("没有完成，请再试一次。")
  // The locator searches by name again, so this also shows that the button has its first label
  // back.
  await expect.element(start).toBeEnabled()
})
