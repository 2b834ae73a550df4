import { EventEmitter } from "node:events"
import type { BrowserWindow, WebContentsView } from "electron"
import { expect, test, vi } from "vitest"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import { stageOf } from "#desktop/workbench/view/stage.ts"

const REGION: PageBounds = { x: 10, y: 20, width: 100, height: 50 }

/** A fake window with the members that the stage uses. */
function open(zoom = 1) {
  const children: WebContentsView[] = []
  const webContents = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    getZoomFactor: () => zoom,
    focus: vi.fn(),
    isFocused: () => false,
    send: vi.fn()
  })
  const contentView = {
    children,
    addChildView: (view: WebContentsView) => void children.push(view),
    removeChildView: (view: WebContentsView) => void children.splice(children.indexOf(view), 1)
  }
  const window = Object.assign(new EventEmitter(), {
    webContents,
    contentView,
    isDestroyed: () => false,
    isFocused: (): boolean => false,
    getContentSize: () => [800, 600]
  })
  return { children, window, webContents, stage: stageOf(window as unknown as BrowserWindow) }
}

function createView(picture = Promise.resolve("data:,")) {
  let bounds: PageBounds | undefined
  let zoom = 1
  const capturePage = async () => {
    const address = await picture
    return { isEmpty: () => false, toDataURL: () => address }
  }
  const view = {
    webContents: Object.assign(new EventEmitter(), {
      isDestroyed: () => false,
      getURL: () => "http://a.com/",
      capturePage,
      focus: vi.fn(),
      isFocused: () => false,
      getZoomFactor: () => zoom,
      setZoomFactor: (next: number) => void (zoom = next)
    }),
    getVisible: () => true,
    getBounds: () => bounds,
    setBounds: (next: PageBounds) => void (bounds = next),
    setBorderRadius() {}
  }
  return view as unknown as WebContentsView
}

test("a late view gets the latest bounds, and is not shown if another view has claimed the region", () => {
  const { stage, children } = open(1.5)
  const chat = createView()
  const tab = createView()
  const claim = stage.claim("product", REGION)
  stage.hide("tab")
  stage.resize("product", { ...REGION, x: -10, width: 9000 })
  expect([claim.place(chat), chat.getBounds()]).toEqual([true, { x: 0, y: 30, width: 800, height: 75 }])

  const overtaken = stage.claim("product", REGION)
  const onLeave = vi.fn()
  expect([stage.show("tab", tab, REGION, onLeave), overtaken.place(chat), children]).toEqual([true, false, [tab]])
  stage.hide("product")
  stage.resize("product", { ...REGION, x: 99 })
  expect([stage.holds(tab), tab.getBounds().x, onLeave.mock.calls.length]).toEqual([true, 15, 0])
  stage.hide("tab")
  expect([children, onLeave.mock.calls.length]).toEqual([[], 1])
  expect(() => stage.claim("tab", { ...REGION, x: Number.NaN })).toThrow("Invalid bounds")
  const browser = createView()
  stage.show("browser", browser, REGION)
  expect([chat, tab, browser].map(({ webContents }) => webContents.getZoomFactor())).toEqual([1.5, 1.5, 1])
})

test("a covered view is replaced by its picture, and comes back after the cover is gone", async () => {
  const { stage, children, webContents } = open(2)
  const view = createView()
  const next = createView()
  stage.show("product", view, REGION)
  const preview = await stage.occlude(true)
  expect(preview?.frames).toEqual([{ image: "data:,", bounds: REGION }])
  await stage.occlude(true, "another")
  expect(children).toEqual([view])
  await stage.occlude(true, preview?.id)
  expect(children).toEqual([])

  // The user has opened another page from the menu.
  stage.show("tab", next, REGION)
  expect(children).toEqual([])
  await stage.occlude(false)
  expect(children).toEqual([next])

  const overtaken = stage.occlude(true)
  await stage.occlude(false)
  expect([await overtaken, children]).toEqual([undefined, [next]])
  await stage.occlude(true)
  webContents.emit("did-start-navigation", { isMainFrame: true, isSameDocument: false })
  stage.show("product", view, REGION)
  expect(children).toEqual([view])
})

test("a covered view is hidden after a second, even without a picture or an answer of the page", async () => {
  vi.useFakeTimers()
  try {
    const { stage, children } = open()
    stage.show("product", createView(Promise.reject(new Error("not drawn"))), REGION)
    expect([(await stage.occlude(true))?.frames, children]).toEqual([[], []])
    await stage.occlude(false)
    stage.show("product", createView(Promise.withResolvers<string>().promise), REGION)
    void stage.occlude(true)
    vi.advanceTimersByTime(1000)
    expect(children).toEqual([])
  } finally {
    vi.useRealTimers()
  }
})

test("the keyboard returns to the page where the user has last pressed a key or a mouse button", async () => {
  const { stage, window, webContents: app } = open()
  const view = createView()
  const web = view.webContents
  stage.show("browser", view, REGION)
  let focused = ""
  vi.mocked(app.focus).mockImplementation(() => void (focused = "app"))
  vi.mocked(web.focus).mockImplementation(() => void (focused = "web"))
  const press = (page: EventEmitter, type: string) =>
    void page.emit(type.startsWith("mouse") ? "before-mouse-event" : "input-event", {}, { type })
  /** Electron focuses the app's page before it reports that the window is active. */
  function activateWindow() {
    window.isFocused = () => true
    focused = "app"
    window.emit("focus")
    return focused
  }

  press(web, "rawKeyDown")
  // Without the focus, the window must not take it from another program.
  expect(focused).toBe("")
  expect(activateWindow()).toBe("web")
  press(app, "mouseMove")
  expect(activateWindow()).toBe("web")
  // A click that has activated the window is reported before that, or after.
  press(app, "mouseDown")
  expect(activateWindow()).toBe("app")
  press(web, "mouseDown")
  activateWindow()
  press(app, "mouseDown")
  expect(focused).toBe("app")

  await stage.pressForAgent(async () => {
    focused = "web"
    press(web, "mouseDown")
  })
  // A key of the user that gets into the view because of the agent.
  press(web, "rawKeyDown")
  expect([focused, activateWindow()]).toEqual(["app", "app"])
  await stage.pressForAgent(async () => {
    for (const _ of ["the agent's", "the user's"]) press(web, "mouseDown")
  })
  expect(focused).toBe("web")

  await stage.occlude(true, (await stage.occlude(true))?.id)
  expect([focused, activateWindow()]).toEqual(["app", "app"])
  await stage.occlude(false)
  stage.focus()
  expect([focused, activateWindow()]).toEqual(["web", "web"])
  stage.hide("browser")
  expect(activateWindow()).toBe("app")
})
