// A real mouse and a real input method, because `userEvent` can't stop in the middle of a drag, or compose text.

import { cdp } from "vitest/browser"

// The driver's own typings would bring Node's globals into the pages.
declare module "vitest/browser" {
  interface CDPSession {
    send(method: string, parameters: object): Promise<unknown>
  }
}

interface Point {
  x: number
  y: number
}

let position: Point = { x: 0, y: 0 }
let pressed = false

export const mouse = {
  /** Moves to the middle of an element, or to a point of the test's page. */
  async move(to: Element | Point) {
    position = to instanceof Element ? middle(to) : to
    await send("mouseMoved", { button: pressed ? "left" : "none" })
  },
  moveBy: (x: number, y: number) => mouse.move({ x: position.x + x, y: position.y + y }),
  async down(clickCount = 1) {
    pressed = true
    await send("mousePressed", { button: "left", clickCount })
  },
  async up(clickCount = 1) {
    pressed = false
    await send("mouseReleased", { button: "left", clickCount })
  },
  async click(at: Element | Point) {
    await mouse.move(at)
    await mouse.down()
    await mouse.up()
  },
  wheel: (deltaY: number) => send("mouseWheel", { deltaX: 0, deltaY })
}

/** Touches the middle of an element, without moving there first. */
export async function tap(at: Element) {
  const point = toWindow(middle(at))
  await cdp().send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [point] })
  await cdp().send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] })
  await waitForFrames(2)
}

export const inputMethod = {
  compose: (text: string) =>
    cdp().send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length }),
  commit: (text: string) => cdp().send("Input.insertText", { text })
}

export async function waitForFrames(count: number) {
  for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame)
}

function middle(element: Element) {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left + width / 2, y: top + height / 2 }
}

async function send(type: "mouseMoved" | "mousePressed" | "mouseReleased" | "mouseWheel", details: object) {
  await cdp().send("Input.dispatchMouseEvent", { type, ...toWindow(position), buttons: pressed ? 1 : 0, ...details })
  await waitForFrames(1)
}

/** Tests run in an <iframe>, which the runner may have scaled. */
function toWindow({ x, y }: Point): Point {
  const frame = frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth)
  const scale = frame.width / innerWidth
  return { x: frame.left + x * scale, y: frame.top + y * scale }
}
