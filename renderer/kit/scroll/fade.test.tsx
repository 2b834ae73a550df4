/*
 * Checks the computed values of `--fade-start` and `--fade-end` on a row while it is scrolled and
 * then shortened. They are polled, because they may settle later than the change.
 */
import { createSignal, Show } from "solid-js"
import { expect, test } from "vitest"
import { mount } from "#renderer/test/platform.tsx"
import "./fade.css"

test("a row fades at each end that has more content, and nowhere once everything fits again", async () => {
  const [isLong, setLong] = createSignal(true)
  let row!: HTMLDivElement
  await mount(() => (
    <div ref={row} data-fade-ends="" style={{ display: "flex", width: "200px", overflow: "auto" }}>
      <div style={{ flex: "none", width: "150px" }}>第一章</div>
      <Show when={isLong()}>
        <div style={{ flex: "none", width: "450px" }}>第二章</div>
      </Show>
    </div>
  ))
  const fades = () => ["--fade-start", "--fade-end"].map((name) => getComputedStyle(row).getPropertyValue(name))
  await expect.poll(fades).toEqual(["0px", "24px"])
  row.scrollLeft = 200
  await expect.poll(fades).toEqual(["24px", "24px"])
  // The items take 150 + 450 = 600 pixels in a row of 200, so 400 is the last offset.
  row.scrollLeft = 400
  await expect.poll(fades).toEqual(["24px", "0px"])
  // The remaining 150 pixels fit, so the offset falls back to 0.
  setLong(false)
  await expect.poll(fades).toEqual(["0px", "0px"])
})
