/*
 * Checks in a real layout how overlays of the page and native views share the screen, the keyboard
 * and the toasts. Most tests draw a placeholder marked `data-native-viewport` and put an overlay
 * at known pixels. The watch turns their geometry into covered or uncovered, and the preview turns
 * that into `occlude` calls and images. Some tests drive one of these parts alone, while the one
 * about hiding views runs them together in a mounted shell.
 */
import { createSignal, Show } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import type { Occlude, OcclusionPreview } from "#common/bridge/occlusion.ts"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { dismissToast, showToast } from "#renderer/kit/toast/toast.ts"
import { mount } from "#renderer/test/platform.tsx"
import { mountShell } from "#renderer/test/shell.ts"
import "../frame/panel/region.css"
import { manageKeyboardFocus } from "#renderer/workbench/overlay/keyboard.ts"
import { createNativePreview } from "#renderer/workbench/overlay/preview.ts"
import { observeNativeOverlays } from "#renderer/workbench/overlay/watch.ts"

/**
 * Boxes are 100px wide, and the view spans 100 to 200. A box at 1 ends at 101 and overlaps it by
 * one pixel, while a box at 0 ends at 100 and only touches it.
 */
const at = (left: number) => `position:fixed;left:${left}px;top:0;width:100px;height:100px`
const VIEWPORT = `<div data-native-viewport style="${at(100)}"></div>`
const pictures = () => document.querySelectorAll("[data-native-viewport] > [data-native-preview]").length

function draw(html: string) {
  const container = document.body.appendChild(document.createElement("div"))
  container.setHTMLUnsafe(html)
  // The code under test searches the whole document, so leftovers would change the result of the
  // next test.
  onTestFinished(() => container.remove())
  return container
}

/**
 * The default image is a blank canvas, which can be decoded. `x` is the position that the main
 * process claims for the view, and is compared with the placeholder's real one.
 */
function previewAt(id: string, x: number, image = document.createElement("canvas").toDataURL()): OcclusionPreview {
  return { id, frames: [{ image, bounds: { x, y: 0, width: 100, height: 100 } }] }
}

test.each([
  [true, `<div role="tooltip" style="${at(1)}"></div>`],
  [false, `<div role="tooltip" style="${at(0)}"></div>`],
  [true, `<div role="dialog" aria-modal="true" style="${at(0)}"></div>`],
  [false, `<div role="menu" data-state="closed" style="${at(100)}"></div>`],
  [false, `<div role="menu" style="${at(100)};visibility:hidden"></div>`],
  [true, `<li class="toast-v2" data-visible="true" data-removed="false" style="${at(100)}"></li>`],
  [false, `<li class="toast-v2" data-visible="true" data-removed="true" style="${at(100)}"></li>`]
])("whether a view counts as covered is %s for the overlay %s", (isCovered, overlay) => {
  vi.spyOn(document, "hasFocus").mockReturnValue(true)
  onTestFinished(() => void vi.restoreAllMocks())
  draw(VIEWPORT + overlay)
  const update = vi.fn()
  // Starts and stops the watch at once. The start reports the current state, and the stop adds a
  // false only if the view was covered: hence two reports or one.
  observeNativeOverlays(update)()
  // The modal dialog at 0 counts as covering although it only touches the view, unlike the tooltip
  // at the same place.
  expect(update.mock.calls.flat()).toEqual(isCovered ? [true, false] : [false])
})

test("while the user may be typing in a view, a menu covers it, but a tooltip that opened by itself does not", () => {
  vi.spyOn(document, "hasFocus").mockReturnValue(false)
  onTestFinished(() => void vi.restoreAllMocks())
  const update = vi.fn()
  for (const role of ["tooltip", "menu"]) {
    // The tooltip of the first round is still on the page in the second, so the change to true
    // comes from the menu.
    draw(`${VIEWPORT}<div role="${role}" style="${at(100)}"></div>`)
    observeNativeOverlays(update)()
  }
  expect(update.mock.calls.flat()).toEqual([false, true, false])
})

test("a view gets the keyboard back even if its cover was closed before the page knew that the view had it", () => {
  const focusView = vi.fn(async () => {})
  let report = (_wasCovered: boolean) => {}
  const subscribeKeyboard = (listener: typeof report) => {
    // Keeps the listener, so that the test can send keyboard events as the main process would.
    report = listener
    return () => {}
  }
  const keyboard = manageKeyboardFocus({ focusView, subscribeKeyboard })
  onTestFinished(keyboard.stop)
  keyboard.setCovered(true)
  keyboard.setCovered(false)
  // The event says that the view was not covered, so it has the focus already and nothing is given
  // back.
  report(false)
  expect(focusView).not.toHaveBeenCalled()
  // The cover is gone, but the event still says that the view was covered. No further `setCovered`
  // call will follow, so the focus must be returned right here.
  report(true)
  expect(focusView).toHaveBeenCalledOnce()
})

test.each([VIEWPORT, '<div role="menu"></div>'])(
  "with only %s on the page, a streaming answer causes no measuring",
  async (html) => {
    const container = draw(html)
    // Installed before the watch starts, so that measuring at the start would be noticed too.
    const measure = vi.spyOn(Element.prototype, "getBoundingClientRect")
    onTestFinished(() => measure.mockRestore())
    onTestFinished(observeNativeOverlays(() => {}))
    for (const word of ["热", "岛", "效应"]) {
      container.append(word)
      // Waits for a frame after each word, so that work scheduled by the change has a chance to
      // run.
      await new Promise(requestAnimationFrame)
    }
    expect(measure).not.toHaveBeenCalled()
  }
)

test("views are hidden only after their images are shown, and shown again before the images are removed", async () => {
  const calls: unknown[] = []
  const occlude: Occlude = async (isActive, readyID) => {
    calls.push([isActive, readyID, pictures()])
    // Only the request for images is answered with a preview, not the later confirmation with an
    // id. The claimed 102 is 2px off the real 100, which is within the tolerance of 3.
    return isActive && !readyID ? previewAt("one", 102) : undefined
  }
  const [isOpen, setOpen] = createSignal(false)
  draw(VIEWPORT)
  await mount(() => (
    <Show when={isOpen()}>
      <div role="menu" style={{ position: "fixed", inset: 0 }} />
    </Show>
  ))
  await mountShell({ occlude })
  // Drops the calls made while the shell started.
  calls.length = 0

  setOpen(true)
  await expect.poll(() => calls).toHaveLength(2)
  setOpen(false)
  await expect.poll(pictures).toBe(0)
  // The last number counts the images at the moment of the call: none when they are requested, one
  // when the view is hidden, and still one when it is shown again.
  expect(calls).toEqual([
    [true, undefined, 0],
    [true, "one", 1],
    [false, undefined, 1]
  ])
})

test("if a menu opens, closes and opens again, only the last opening has an effect", async () => {
  draw(VIEWPORT)
  const slow = Promise.withResolvers<OcclusionPreview>()
  const slowClose = Promise.withResolvers<undefined>()
  const occlude = vi.fn<Occlude>(async () => undefined)
  // The answers are for the first opening, the closing and the second opening. The confirmation
  // after that gets undefined.
  occlude
    .mockReturnValueOnce(slow.promise)
    .mockReturnValueOnce(slowClose.promise)
    .mockResolvedValueOnce(previewAt("new", 100))
  const report = createNativePreview({ occlude })
  const older = [report(true), report(false)]
  await report(true)
  // The older answers arrive when the newest call is done. They must neither replace its image nor
  // confirm the id "old".
  slow.resolve(previewAt("old", 100))
  slowClose.resolve(undefined)
  await Promise.all(older)
  expect([pictures(), occlude.mock.calls.flatMap(([, id]) => id ?? [])]).toEqual([1, ["new"]])
})

// At 103 the difference is exactly 3, which is no longer below the tolerance, so no placeholder is
// found. In the other case the place fits, but decoding fails.
test.each([
  ["has moved", previewAt("one", 103)],
  ["gave a broken picture", previewAt("one", 100, "data:image/png;base64,AAAA")]
])("a view that %s is hidden without an image", async (_, preview) => {
  draw(VIEWPORT)
  const occlude = vi.fn<Occlude>(async () => preview)
  await createNativePreview({ occlude })(true)
  // The id is confirmed even without an image. Otherwise the native view would stay on top of the
  // overlay.
  expect([pictures(), occlude.mock.lastCall]).toEqual([0, [true, "one"]])
})

test("a toast appears beside a view, or shortens it if there is no room, until the toast is gone", async () => {
  // Fixed to the right edge at full height, so the width alone decides how much room is left for
  // the toast.
  const { style } = draw('<div data-native-viewport style="position:fixed;inset:0 0 0 auto"></div>').querySelector(
    "div"
  )!
  await mount(ToastRegion)
  const toast = showToast({ title: "已保存", persistent: true })
  onTestFinished(() => dismissToast(toast))
  const update = vi.fn()
  onTestFinished(observeNativeOverlays(update))
  const card = () => document.querySelector(".toast-v2")!.getBoundingClientRect()
  const edge = () => innerWidth - card().right
  const foot = () => document.querySelector("[data-native-viewport]")!.getBoundingClientRect().bottom
  // The second round shows that the view gets its full height back after it was shortened.
  for (let times = 0; times < 2; times++) {
    style.width = "50px"
    // The toast ends 74px from the window's edge, which is 24px to the left of the 50px view.
    expect(edge()).toBe(74)
    await expect.poll(foot).toBe(innerHeight)
    style.width = "100%"
    expect(edge()).toBe(32)
    // The view now fills the width, so the toast can't move aside. Instead, the view must end
    // above the toast.
    await expect.poll(() => card().top - foot()).toBeGreaterThan(0)
  }
  expect(foot()).toBeGreaterThan(innerHeight / 2)
  dismissToast(toast)
  await expect.poll(foot).toBe(innerHeight)
  // The single report comes from the start of the watch: a toast that has been given room never
  // counts as a cover.
  expect(update.mock.calls).toEqual([[false]])
  // A view that is not displayed takes up no room, so the next toast goes to its usual place at
  // the edge.
  style.display = "none"
  showToast({ title: "已保存" })
  await expect.poll(edge).toBe(32)
})
