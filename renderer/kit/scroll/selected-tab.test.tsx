/*
 * Checks that `keepSelectedInView` reveals the selected tab, and does so again when only the tab's
 * width changes.
 */
import { createSignal } from "solid-js"
import { expect, test } from "vitest"
import { keepSelectedInView } from "#renderer/kit/scroll/selected-tab.ts"
import { mount } from "#renderer/test/platform.tsx"

test("the selected tab stays fully visible while its title loads", async () => {
  const [width, setWidth] = createSignal(100)
  let row!: HTMLElement
  await mount(() => (
    <div
      ref={(list) => keepSelectedInView((row = list), () => "第二章")}
      style={{ display: "flex", width: "200px", overflow: "auto" }}
    >
      <div style={{ flex: "none", width: "150px" }}>第一章</div>
      <div style={{ flex: "none", width: `${width()}px` }}>
        <button role="tab" aria-selected="true" />
      </div>
    </div>
  ))
  // The tabs take 150 + 100 = 250 pixels in a row of 200.
  await expect.poll(() => row.scrollLeft).toBe(50)
  // The selection stays the same, so only the observed size can trigger this scroll.
  setWidth(102)
  await expect.poll(() => row.scrollLeft).toBe(52)
})
