/*
 * Drives a mounted ScrollView with real pointer and key input and compares its scroll offsets and
 * the thumb's inline style with worked-out pixels.
 */
import { expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { mouse, waitForFrames } from "#renderer/test/pointer.ts"

const thumb = () => document.querySelector<HTMLElement>(".scroll-view__thumb")

test("the thumb follows the content's height and drags the view to its end", async () => {
  let viewport!: HTMLElement
  const content = document.createElement("div")
  content.style.height = "250px"
  await mount(() => (
    <ScrollView style={{ height: "250px", width: "300px" }} viewportRef={(element) => (viewport = element)}>
      {content}
    </ScrollView>
  ))
  expect(thumb()).toBeNull()
  content.style.height = "1000px"
  await expect.poll(thumb).not.toBeNull()
  await mouse.move(thumb()!)
  await mouse.down()
  // This is far past the track's end, so the offset is clamped to 1000 - 250 = 750. The track is
  // 250 - 16 = 234 high, the thumb a quarter of it, 58.5, and its last position 8 + 175.5 = 183.5.
  await mouse.moveBy(100, 400)
  await mouse.up()
  expect(viewport.scrollTop).toBe(750)
  await expect.poll(() => thumb()?.style.cssText).toContain("height: 58.5px; transform: translateY(183.5px)")
  await expect.poll(() => thumb()?.dataset["visible"]).toBe("false")
})

test("keys scroll the innermost view that still can, and keep their meaning in fields and on buttons", async () => {
  let outer!: HTMLElement
  let inner!: HTMLElement
  await mount(() => (
    <ScrollView style={{ height: "250px" }} viewportRef={(element) => (outer = element)}>
      <div style={{ height: "1000px" }}>
        <input />
        <button>复制</button>
        <details>
          <summary>推导</summary>
        </details>
        <ScrollView style={{ height: "100px" }} viewportRef={(element) => (inner = element)}>
          <div style={{ height: "180px" }} />
        </ScrollView>
      </div>
    </ScrollView>
  ))
  const offsets = () => [outer.scrollTop, inner.scrollTop]
  await page.getByRole("textbox").click()
  // The spaces go to the field, the button and the summary in turn.
  await userEvent.keyboard(" {Tab} {Tab} ")
  // A mistaken smooth scroll would need some frames before it shows in the offsets.
  await waitForFrames(5)
  expect(offsets()).toEqual([0, 0])
  expect(document.querySelector("details")?.open).toBe(true)
  // The inner view moves by 0.8 × 100 = 80, which is also its end (180 - 100).
  await userEvent.keyboard("{Tab}{PageDown}")
  await expect.poll(offsets).toEqual([0, 80])
  // The inner view is at its end, so the outer one moves by 0.8 × 250 = 200.
  await userEvent.keyboard("{PageDown}")
  await expect.poll(offsets).toEqual([200, 80])
  await userEvent.keyboard("{ArrowUp}")
  await expect.poll(offsets).toEqual([200, 40])
})
