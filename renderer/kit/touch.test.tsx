/*
 * Checks that a tap reaches the element that was under the finger when it came down, while a mouse
 * click isn't redirected. The second button covers the first, but lets the pointer through until
 * its row is hovered.
 */
import { beforeAll, expect, test } from "vitest"
import { keepTapsOnTarget } from "#renderer/kit/touch.ts"
import { mount } from "#renderer/test/platform.tsx"
import { mouse, tap } from "#renderer/test/pointer.ts"

beforeAll(keepTapsOnTarget)

test("a tap clicks what was there before the finger made it hovered", async () => {
  const clicks: string[] = []
  await mount(() => (
    <>
      <style>{"li:not(:hover) > .hidden { opacity: 0; pointer-events: none }"}</style>
      <ul>
        <li style={{ position: "relative" }}>
          <button onClick={() => clicks.push("open")}>
            <svg width="40" height="40" />
          </button>
          <button class="hidden" style={{ position: "absolute", inset: 0 }} onClick={() => clicks.push("undo")} />
        </li>
      </ul>
      <label>
        <input type="checkbox" onChange={() => clicks.push("tick")} /> 自动编译
      </label>
    </>
  ))
  const button = document.querySelector(".hidden")!
  // An earlier test may have left the mouse there.
  await mouse.move({ x: innerWidth - 1, y: innerHeight - 1 })
  await tap(document.querySelector("svg")!)
  expect(clicks).toEqual(["open"])
  // A label's click is followed by one of its checkbox; a single "tick" shows that the box changed
  // once.
  await tap(document.querySelector("label")!)
  expect(clicks).toEqual(["open", "tick"])
  // The mouse hovers the row first, so the covering button gets this click.
  await mouse.click(button)
  expect(clicks).toEqual(["open", "tick", "undo"])
})
