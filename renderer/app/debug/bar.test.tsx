/*
 * Checks how the figures of the debug bar are formatted and judged, then mounts the bar in a
 * router to test the timing of navigations and the forced focus styles.
 */
import { useNavigate } from "@solidjs/router"
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { DebugBar } from "#renderer/app/debug/bar.tsx"
import { heapUse, isBad, megabytes, milliseconds } from "#renderer/app/debug/format.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { TestRouter } from "#renderer/test/router.tsx"

const GIB = 1024 ** 3

// In the last row, `true` reverses the comparison: 40 is bad because it is below 50.
test.each([
  [megabytes(1536 * 1024 ** 2), "1536MB"],
  [megabytes(1.5 * 1024 ** 2), "1.5MB"],
  [megabytes(undefined), undefined],
  [milliseconds(Number.NaN), undefined],
  [milliseconds(1.25, 1), "1.3ms"],
  [heapUse({ used: GIB, limit: 4 * GIB }), "25%"],
  [heapUse({ used: GIB }), undefined],
  [isBad(undefined, 1), false],
  [isBad(40, 50, true), true]
])("%s is formatted as %s", (shown, expected) => expect(shown).toBe(expected))

test("navigations to and from a session are measured, and the focus styles can be forced", async () => {
  const setForceFocus = vi.fn(async () => {})
  // Assigned while `View` renders, so it can be called only after `mount`.
  let navigate!: ReturnType<typeof useNavigate>
  function View() {
    navigate = useNavigate()
    return <DebugBar inline />
  }
  const wrapper = TestRouter
  const { unmount } = await mount(() => <View />, { wrapper, platform: createTestPlatform({ setForceFocus }) })
  const time = page.getByText("Nav").element().parentElement!
  navigate("/new-session")
  // Leaves time for a wrong measurement to appear, since the next check expects the bar to show
  // none.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(time.textContent).toBe("Nav无")
  navigate("/a/session/b")
  await expect.poll(() => time.textContent).toMatch(/^Nav\d+$/)
  await expect.poll(() => page.getByText("Fps").element().parentElement!.textContent).toMatch(/\d/)

  await page.getByRole("button", { name: "Focus: off" }).click()
  await expect.element(page.getByRole("button", { name: "Focus: on" })).toHaveAttribute("aria-pressed", "true")
  unmount()
  // The second call comes from the cleanup on unmount, which switches the styles off because they
  // are still on.
  expect(setForceFocus.mock.calls).toEqual([[true], [false]])
})
