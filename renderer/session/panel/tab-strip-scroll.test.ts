/*
 * Measures real scroll offsets, so it needs an environment that does layout. The offsets are
 * polled, because the scrolling happens in later frames and is smooth.
 */
import { createRoot } from "solid-js"
import { expect, onTestFinished, test } from "vitest"
import { createFileTabListSync } from "#renderer/session/panel/tab-strip-scroll.ts"

test("the active tab stays in view when a tab before it grows", async () => {
  const list = document.createElement("div")
  list.style.cssText = "display: flex; width: 200px; height: 28px; overflow: auto"
  const tab = (isActive: boolean) => `<div style="flex: none; width: 150px"><b aria-selected="${isActive}"></b></div>`
  list.innerHTML = tab(false) + tab(true)
  document.body.append(list)
  onTestFinished(() => list.remove())

  createRoot((dispose) => {
    onTestFinished(dispose)
    createFileTabListSync(list, () => "review")
  })
  // Two tabs of 150px in a row of 200px: showing the end of the second takes 300 - 200 = 100.
  await expect.poll(() => list.scrollLeft).toBe(100)
  list.querySelector("div")!.style.width = "190px"
  // Now 190 + 150 - 200 = 140.
  await expect.poll(() => list.scrollLeft).toBe(140)
})
