/*
 * Runs the desktop platform against a fake bridge and checks what it asks of the main process.
 * `setUp` builds the platform in a reactive root, lets its start-up requests settle and then
 * empties the record, so that a test sees only the calls it causes itself. Tests act through
 * window events or the platform's methods and compare the recorded calls, including their order.
 * Those that need fake timers turn them on after `setUp`, which itself waits for a real one.
 */
import { createRoot } from "solid-js"
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { createPlatform } from "#renderer/platform/desktop/platform.ts"
import type { PickedFile } from "#renderer/platform/platform.ts"

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const broken = () => Promise.reject(new Error("broken"))

/** Members that aren't given only record their calls. */
async function setUp(members: Partial<DesktopApi> = {}, system = "Windows") {
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue(system)
  const calls: unknown[][] = []
  // These two can't be left to the recorder: the zoom needs a number, and the updater is an object
  // with a method of its own.
  const given = { getZoomFactor: async () => 1, updater: { subscribe: async () => () => {} }, ...members }
  const recorded =
    (name: string) =>
    async (...values: unknown[]) =>
      void calls.push([name, ...values])
  const api = new Proxy(given, {
    // Subscriptions must return a function at once, because the platform registers it as an abort
    // listener. Other members return a promise of undefined.
    get: (given, name: string) => Reflect.get(given, name) ?? (name.startsWith("on") ? () => () => {} : recorded(name))
  }) as DesktopApi
  // The root gives `createPlatform` an owner. Disposing it removes the window listeners, which
  // would otherwise react to the events of later tests.
  const platform = createRoot((dispose) => {
    onTestFinished(dispose)
    return createPlatform(api, { id: "1", frameless: false })
  })
  await new Promise((resolve) => setTimeout(resolve))
  // Empties the array in place, since the recorder and the test share it.
  calls.length = 0
  return {
    platform,
    calls,
    zooms: () => calls.filter(([name]) => name === "setZoomFactor").map(([, factor]) => factor)
  }
}

test("quick presses of the zoom keys add up, but only with the system's own modifier", async () => {
  const { platform, zooms } = await setUp({}, "Macintosh")
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "-", ctrlKey: true }))
  for (const key of "+=0-----") window.dispatchEvent(new KeyboardEvent("keydown", { key, metaKey: true }))
  // Ctrl is ignored on a Mac. The last two presses ask for less than the lowest factor, are
  // clamped to 0.4 again and send nothing.
  expect(zooms()).toEqual([1.2, 1.4, 1, 0.8, 0.6, 0.4])
  await expect.poll(() => platform.webviewZoom?.()).toBe(0.4)
})

test("pinching zooms only when enabled and beyond a dead zone, which applies again after each pause", async () => {
  const { platform, zooms } = await setUp()
  const pinch = (...deltas: number[]) =>
    deltas.forEach((deltaY) => window.dispatchEvent(new WheelEvent("wheel", { deltaY, ctrlKey: true })))
  vi.useFakeTimers()
  pinch(-20, -20)
  await platform.setPinchZoomEnabled?.(true)
  pinch(-10, -10, -10, -10)
  vi.runAllTimers()
  pinch(15, 15, 500)
  // The first pinch comes before enabling. Then -20 in all only starts the gesture, and each
  // further -10 adds 0.05. After the pause, 15 and 15 start a new one, and 500 counts as 20, which
  // takes 0.1 off.
  expect(zooms()).toEqual([1.05, 1.1, 1])
})

test("picked files keep their paths, and are released even if one can't be read", async () => {
  const { platform, calls } = await setUp({
    openFilePicker: async () => ({
      token: "t",
      files: ["论文.pdf", "b", "c"].map((name) => ({ name, path: `/p/${name}`, size: 1 }))
    }),
    readPickedFile: async (_, path) => (path === "/p/b" ? broken() : new ArrayBuffer(1))
  })
  const paths: unknown[] = []
  const read = async (files: PickedFile[]) => {
    for (const file of files) paths.push(platform.getPathForFile?.(await file.read()))
  }
  await expect(platform.openAttachmentPickerDialog?.({}, read)).rejects.toThrow("broken")
  // The failure of "b" ends the loop, so "c" is never read. The picker's own calls are missing
  // here because given members aren't recorded.
  expect([paths, calls]).toEqual([["/p/论文.pdf"], [["releasePickedFiles", "t"]]])
})

test("restarting and opening continue if an earlier step fails", async () => {
  const { platform, calls } = await setUp({ killSidecar: broken, resolveAppPath: broken, getDefaultServerUrl: broken })
  await platform.restart()
  await platform.openPath?.("C:\\论文", "editor")
  expect([calls, await platform.getDefaultServer()]).toEqual([
    [["relaunch"], ["openPath", "C:\\论文", undefined]],
    null
  ])
})

test("only a window without the focus shows notifications, and clicking one focuses the window", async () => {
  const shown: EventTarget[] = []
  vi.stubGlobal(
    "Notification",
    class extends EventTarget {
      /**
       * The field's initializer runs on construction and so lists each notification.
       */
      index = shown.push(this)
      close() {}
    }
  )
  // The window has the focus for the first notification only, so just the second one is shown.
  const { platform, calls } = await setUp({
    getWindowFocused: vi.fn().mockResolvedValueOnce(true).mockResolvedValue(false)
  })
  await platform.notify("已完成")
  await platform.notify("已完成", "", () => calls.push(["clicked"]))
  expect(shown).toHaveLength(1)
  shown[0]?.dispatchEvent(new Event("click"))
  // Polls because the click handler awaits the bridge twice before it calls `onClick`.
  await expect.poll(() => calls.flat()).toEqual(["showWindow", "setWindowFocus", "clicked"])
})

test("typing is reported until a pause, and an unfinished word of an input method isn't one", async () => {
  const { calls } = await setUp()
  vi.useFakeTimers()
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "Process" }))
  window.dispatchEvent(new InputEvent("input", { isComposing: true }))
  vi.runAllTimers()
  // The composing input cancelled the timer that the key press had started, so no pause is
  // reported however long the word takes.
  expect(calls).toEqual([["setTyping", true]])
  window.dispatchEvent(new CompositionEvent("compositionend"))
  vi.runAllTimers()
  expect(calls).toEqual([
    ["setTyping", true],
    ["setTyping", false]
  ])
})
