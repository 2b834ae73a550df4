// Places a native view above the app's page. There is one region for all of them, so only one view is visible at a
// time.

import { randomUUID } from "node:crypto"
import type { BrowserWindow, WebContents, WebContentsView } from "electron"
import type { OcclusionPreview, PageBounds } from "#common/bridge/occlusion.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { parseBounds, productBounds } from "#desktop/workbench/view/bounds.ts"

type Stage = ReturnType<typeof createStage>
type ViewKind = "product" | "tab" | "manager" | "browser"

/**
 * Reserves the region for a view that is still being created. Ends with a newer claim, with `hide` for the same kind,
 * and when the app's page reloads.
 */
export interface Claim {
  isCurrent(): boolean
  /** Returns false if the claim has ended. The app's page gets this result, and can try again. */
  place(view: WebContentsView, onLeave?: () => void): boolean
}

interface Region {
  kind: ViewKind
  /** In CSS pixels of the app's page. */
  bounds: PageBounds
}

/** The radius of the panel behind the view. */
const CORNER_RADIUS = 12
const stages = new WeakMap<BrowserWindow, Stage>()
/** The view is hidden when the page has drawn its picture, or after this time, because it covers a menu. */
const PICTURE_TIMEOUT_MS = 1000

/** For this long after a press of the agent, keys that reach the view are no sign that the user wants to type there. */
const STRAY_KEYS_MS = 1000

/** Whether an "input-event" of this type is a key press, a click or a tap. There are events for every mouse move too. */
export const isPress = (type: string) => /^(keyDown|rawKeyDown|mouseDown|gestureTap)$/.test(type)

/**
 * Reports key presses, clicks and taps. "input-event" lacks those in frames of other sites, and "before-mouse-event" has at
 * least the clicks.
 */
export function onPress(page: WebContents, listener: (type: string) => void) {
  page.on("before-mouse-event", (_event, { type }) => void (type === "mouseDown" && listener(type)))
  page.on("input-event", (_event, { type }) => void (type !== "mouseDown" && isPress(type) && listener(type)))
}

export function stageOf(window: BrowserWindow) {
  const stage = stages.get(window) ?? createStage(window)
  stages.set(window, stage)
  return stage
}

/** Electron sets `webContents` to undefined when the page is destroyed, which its types don't include. */
export const isViewAlive = ({ webContents }: { webContents: WebContents | undefined }) =>
  webContents?.isDestroyed() === false

function createStage(window: BrowserWindow) {
  let claimedRegion: Region | undefined
  let placement: { region: Region; view: WebContentsView; onLeave: (() => void) | undefined } | undefined
  /** Set while a menu or dialog of the page covers the region. */
  let cover: { id: string; view: WebContentsView | undefined } | undefined
  /** The view whose page is in full screen. */
  let fullScreenView: WebContentsView | undefined
  /**
   * The view to which the keyboard belongs, because the user has last pressed a key or a mouse button there, or the
   * program has moved the focus there. Without one, the keyboard belongs to the app's page.
   */
  let keyboardView: WebContentsView | undefined
  const followedViews = new WeakSet<WebContentsView>()
  /** Set while the agent sends a mouse press to the view, and shortly after. */
  let agentPress: { isReported: boolean } | undefined

  /** A view of the same kind stays visible until the new one is placed. */
  function claim(kind: ViewKind, bounds: PageBounds): Claim {
    const region: Region = { kind, bounds: parseBounds(bounds) }
    const isCurrent = () => claimedRegion === region && !window.isDestroyed()
    claimedRegion = region
    if (placement?.region.kind !== kind) withFocusReturned(clear)
    return {
      isCurrent,
      place(view, onLeave) {
        if (!isCurrent() || !isViewAlive(view)) return false
        claimedRegion = undefined
        if (placement?.view !== view) clear()
        placement = { region, view, onLeave }
        followPresses(view)
        fitView()
        // Electron ignores the zoom of a page that has no document yet.
        if (!view.webContents.getURL()) view.webContents.once("did-navigate", fitView)
        attach()
        return true
      }
    }
  }

  function hide(kind: ViewKind) {
    if (claimedRegion?.kind === kind) claimedRegion = undefined
    if (placement?.region.kind === kind) withFocusReturned(clear)
  }

  function resize(kind: ViewKind, bounds: PageBounds) {
    const next = parseBounds(bounds)
    for (const region of [claimedRegion, placement?.region]) if (region?.kind === kind) region.bounds = next
    fitView()
  }

  function clear() {
    const previous = placement
    placement = undefined
    if (previous) detach(previous.view)
    leaveFullScreen()
    previous?.onLeave?.()
  }

  function fitView() {
    if (!placement || window.isDestroyed() || !isViewAlive(placement.view)) return
    const [width = 0, height = 0] = window.getContentSize()
    const zoom = window.webContents.getZoomFactor()
    const isFullScreen = placement.view === fullScreenView
    placement.view.setBounds(
      isFullScreen ? { x: 0, y: 0, width, height } : productBounds(placement.region.bounds, width, height, zoom)
    )
    placement.view.setBorderRadius(isFullScreen ? 0 : Math.round(CORNER_RADIUS * zoom))
    // Views have the same zoom as the window, except the research browser, which has its own.
    const { webContents } = placement.view
    if (placement.region.kind !== "browser" && webContents.getZoomFactor() !== zoom) webContents.setZoomFactor(zoom)
  }

  /** Lets a page in full screen fill the window, because Electron enlarges only the window for it. */
  function followFullScreen(view: WebContentsView) {
    const { webContents: page } = view
    page.on("enter-html-full-screen", () => {
      fullScreenView = view
      fitView()
    })
    page.on("leave-html-full-screen", () => {
      fullScreenView = undefined
      fitView()
    })
    page.once("destroyed", () => {
      if (fullScreenView !== view) return
      fullScreenView = undefined
      if (!window.isDestroyed()) window.setFullScreen(false)
    })
  }

  /** Ends the full screen of the page, and with it that of the window. */
  function leaveFullScreen() {
    if (!fullScreenView || !isViewAlive(fullScreenView)) return
    // Fails if the page has already left it.
    fullScreenView.webContents.mainFrame.executeJavaScript("document.exitFullscreen()").catch(() => {})
  }

  function attach() {
    if (!placement || cover || window.isDestroyed() || !isViewAlive(placement.view)) return
    if (!isAttached(placement.view)) window.contentView.addChildView(placement.view)
  }

  function detach(view: WebContentsView) {
    if (!window.isDestroyed() && isAttached(view)) window.contentView.removeChildView(view)
  }

  /** Whether the keyboard belongs to the view. */
  const hasFocus = () => placement !== undefined && placement.view === keyboardView

  function moveFocus(view: WebContentsView | undefined) {
    keyboardView = view
    returnFocus()
  }

  /**
   * Moves the focus to the page to which the keyboard belongs. Electron focuses the app's page whenever the window
   * becomes active, and a mouse press of the agent focuses the view.
   */
  function returnFocus() {
    // On macOS and Linux, this would also bring the window to the front, while the user is typing in another one.
    if (window.isDestroyed() || !window.isFocused()) return
    const view = keyboardView
    const isShown = view && isViewAlive(view) && isAttached(view) && view.getVisible()
    const { webContents } = isShown ? view : window
    webContents.focus()
  }

  /** Follows where the user presses keys and mouse buttons: in the app's page, or in a view. */
  function followPresses(view?: WebContentsView) {
    if (view && followedViews.has(view)) return
    if (view) followedViews.add(view)
    const { webContents } = view ?? window
    onPress(webContents, (type) => {
      if ((view && isDueToAgent(type)) || keyboardView === view) return
      keyboardView = view
      // A click can be reported after the "focus" event of the window, which has moved the focus elsewhere.
      if (!webContents.isFocused()) returnFocus()
    })
  }

  /**
   * Whether an input of the view doesn't tell where the user wants to type. The agent sends no keys, but those of the
   * user can get into the view until the focus has returned.
   */
  function isDueToAgent(type: string) {
    if (!agentPress) return false
    if (type !== "mouseDown") return true
    const isOfAgent = !agentPress.isReported
    agentPress.isReported = true
    return isOfAgent
  }

  /** Sends a mouse press of the agent to the view. The keyboard stays where it is. */
  async function pressForAgent(send: () => Promise<unknown>) {
    const press = { isReported: false }
    agentPress = press
    await send().finally(() => {
      press.isReported = true
      setTimeout(() => agentPress === press && (agentPress = undefined), STRAY_KEYS_MS).unref()
      returnFocus()
    })
  }

  /**
   * Moves the focus to the app's page if the view had it, before the view is removed: until then no page would have it,
   * and keys would be lost.
   */
  function withFocusReturned(removeView: () => void) {
    if (hasFocus()) {
      pushEvent(window, "quorvel.subscribeKeyboard", cover !== undefined)
      moveFocus(undefined)
    }
    removeView()
  }

  const isAttached = (view: WebContentsView) => window.contentView.children.includes(view)

  /** See `Occlude`. */
  async function occlude(active: boolean, readyID?: string): Promise<OcclusionPreview | undefined> {
    if (active && readyID) return void uncover(readyID)
    cover = undefined
    if (!active) return void attach()

    const id = randomUUID()
    const view = placement?.view
    cover = { id, view }
    setTimeout(uncover, PICTURE_TIMEOUT_MS, id).unref()
    const image = view?.getVisible() && isAttached(view) ? await captureView(view) : undefined
    if (cover?.id !== id || window.isDestroyed()) return undefined
    if (view && image) return { id, frames: [{ image, bounds: pageBounds(view) }] }
    uncover(id)
    return { id, frames: [] }
  }

  /** Removes the view, so that the menu or dialog below it is visible. */
  function uncover(id: string) {
    const view = cover?.id === id && cover.view
    if (view && isAttached(view)) withFocusReturned(() => detach(view))
  }

  function pageBounds(view: WebContentsView): PageBounds {
    const zoom = window.webContents.getZoomFactor()
    const { x, y, width, height } = view.getBounds()
    return { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom }
  }

  /** Called when the app's page reloads or ends. The new page doesn't know about the views. */
  function reset() {
    claimedRegion = cover = undefined
    clear()
  }

  followPresses()
  window.on("focus", returnFocus)
  window.on("resize", fitView)
  // On macOS, the window has its final size only now.
  window.on("enter-full-screen", fitView)
  // The user has made the window smaller, which the page doesn't notice. If it hangs, it can't leave the full screen.
  window.on("leave-full-screen", () => {
    leaveFullScreen()
    fullScreenView = undefined
    fitView()
  })
  window.once("closed", reset)
  window.webContents.on("render-process-gone", reset)
  window.webContents.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) reset()
  })

  return {
    claim,
    /** Shows an existing view. Returns whether it was placed. */
    show: (kind: ViewKind, view: WebContentsView, bounds: PageBounds, onLeave?: () => void) =>
      claim(kind, bounds).place(view, onLeave),
    /** Removes the view if it has this kind. Its page is not closed. */
    hide,
    /** Changes the bounds of the view or the claim if it has this kind. */
    resize,
    /**
     * Whether this view is placed in the region. It can still be hidden with `setVisible`, for example after an error.
     */
    holds: (view: WebContentsView) => placement?.view === view,
    /** Whether a menu or dialog of the page covers the region. */
    isCovered: () => cover !== undefined,
    hasFocus,
    /** Moves the keyboard focus to the view. */
    focus: () => placement && moveFocus(placement.view),
    /** Moves the keyboard focus to the app's page. */
    focusPage: () => moveFocus(undefined),
    returnFocus,
    pressForAgent,
    /** Must be called once for each view whose page may use the full screen. */
    followFullScreen,
    leaveFullScreen,
    occlude,
    /** Registers a listener that closes the pages of the views when the window is closed. */
    onClose: (listener: () => void) => void window.once("closed", listener)
  }
}

async function captureView({ webContents }: WebContentsView) {
  const image = await webContents.capturePage().catch(logFailure("view", "failed to capture a covered view"))
  return image && !image.isEmpty() ? image.toDataURL() : undefined
}
