// Reports to the backend, once a day, that the user has used a main window.

import { app, BrowserWindow, type View, type WebContents, webContents, WebContentsView } from "electron"
import { isRecord } from "#common/json.ts"
import { createDesktopActivityRecorder } from "#desktop/workbench/activity/recorder.ts"

interface ActivityInput {
  /** The id of the signed-in user. */
  userID: () => string | undefined
  /** Sends a POST request to the backend. Fails if another user has signed in. */
  post: (path: string, body: object, userID: string) => Promise<unknown>
  isMainWindow: (window: BrowserWindow) => boolean
}

const RETRY_TICK_MS = 15_000
/** Input events that count as use. Mouse moves don't. */
const activityInputs = new Set(["keyDown", "rawKeyDown", "mouseDown", "mouseWheel", "touchStart", "gestureTap"])

/** Starts recording. Returns a function that records activity in the focused window. */
export function registerDesktopActivity({ userID, post, isMainWindow }: ActivityInput) {
  const recorder = createDesktopActivityRecorder(async (user, observedAt) => {
    const answer = await post("/desktop/activity", { observed_at: new Date(observedAt).toISOString() }, user)
    return isRecord(answer) ? answer["activity_date"] : undefined
  })
  let isStopped = false

  function observe(window: BrowserWindow | null, page?: WebContents) {
    if (isStopped || !window || window.isDestroyed() || !isMainWindow(window)) return
    if (!window.isVisible() || window.isMinimized()) return
    if (page && page !== window.webContents && !showsPage(window.contentView, page)) return
    void recorder.observe(userID(), Date.now())
  }

  function watch(page: WebContents) {
    page.on(
      "input-event",
      (_event, { type }) => activityInputs.has(type) && observe(BrowserWindow.getFocusedWindow(), page)
    )
  }

  webContents.getAllWebContents().forEach(watch)
  app.on("web-contents-created", (_event, page) => watch(page))
  app.on("browser-window-focus", (_event, window) => observe(window))
  const timer = setInterval(() => void recorder.retry(userID(), Date.now()), RETRY_TICK_MS).unref()
  app.once("will-quit", () => {
    isStopped = true
    clearInterval(timer)
  })
  return () => observe(BrowserWindow.getFocusedWindow())
}

const showsPage = (view: View, page: WebContents): boolean =>
  view.children.some(
    (child) =>
      child.getVisible() && ((child instanceof WebContentsView && child.webContents === page) || showsPage(child, page))
  )
