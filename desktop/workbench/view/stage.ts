// Which native view lies over a window's page. The page has one region for them all, so there is one view at a time.

import { randomUUID } from "node:crypto"
import type { BrowserWindow, WebContents, WebContentsView } from "electron"
import type { OcclusionPreview, PageBounds } from "#common/bridge/occlusion.ts"
import { push } from "#desktop/shell/bridge/push.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { checkedBounds, productBounds } from "#desktop/workbench/view/bounds.ts"

type Stage = ReturnType<typeof createStage>
type ViewKind = "product" | "tab" | "manager" | "browser"

/** The region, held for a view that is still to come. Ended by a newer claim, a hide of its kind and a new page. */
export interface Claim {
  isCurrent(): boolean
  /** False when the claim has ended. The page is told so, and asks again if it still wants the view. */
  place(view: WebContentsView, onLeave?: () => void): boolean
}

interface Region {
  kind: ViewKind
  /** In the page's pixels. */
  bounds: PageBounds
}

/** Of the sheet whose lower corners the region shares. */
const CORNER_RADIUS = 12
const stages = new WeakMap<BrowserWindow, Stage>()
/** The view goes once the page has drawn the picture. If it never says so, its menu must still come to light. */
const PICTURE_LIMIT_MS = 1000

export function stageOf(window: BrowserWindow) {
  const stage = stages.get(window) ?? createStage(window)
  stages.set(window, stage)
  return stage
}

/** Electron takes the page from a view when it is destroyed, which its types don't say. */
export const isViewAlive = ({ webContents }: { webContents: WebContents | undefined }) =>
  webContents?.isDestroyed() === false

function createStage(window: BrowserWindow) {
  let claimed: Region | undefined
  let placed: { region: Region; view: WebContentsView; onLeave: (() => void) | undefined } | undefined
  /** While something of the page is drawn over the region. */
  let cover: { id: string; view: WebContentsView | undefined } | undefined

  /** Until the new view comes, one of the same kind stays. */
  function claim(kind: ViewKind, bounds: PageBounds): Claim {
    const region: Region = { kind, bounds: checkedBounds(bounds) }
    const isCurrent = () => claimed === region && !window.isDestroyed()
    claimed = region
    if (placed?.region.kind !== kind) passKeyboard(clear)
    return {
      isCurrent,
      place(view, onLeave) {
        if (!isCurrent() || !isViewAlive(view)) return false
        claimed = undefined
        if (placed?.view !== view) clear()
        placed = { region, view, onLeave }
        fit()
        attach()
        return true
      }
    }
  }

  function hide(kind: ViewKind) {
    if (claimed?.kind === kind) claimed = undefined
    if (placed?.region.kind === kind) passKeyboard(clear)
  }

  function resize(kind: ViewKind, bounds: PageBounds) {
    const next = checkedBounds(bounds)
    for (const region of [claimed, placed?.region]) if (region?.kind === kind) region.bounds = next
    fit()
  }

  function clear() {
    const left = placed
    placed = undefined
    if (left) detach(left.view)
    left?.onLeave?.()
  }

  function fit() {
    if (!placed || window.isDestroyed() || !isViewAlive(placed.view)) return
    const [width = 0, height = 0] = window.getContentSize()
    const zoom = window.webContents.getZoomFactor()
    placed.view.setBounds(productBounds(placed.region.bounds, width, height, zoom))
    placed.view.setBorderRadius(Math.round(CORNER_RADIUS * zoom))
    // The user makes the whole window larger to read. Only the research browser has a zoom of its own.
    const { webContents } = placed.view
    if (placed.region.kind !== "browser" && webContents.getZoomFactor() !== zoom) webContents.setZoomFactor(zoom)
  }

  function attach() {
    if (!placed || cover || window.isDestroyed() || !isViewAlive(placed.view)) return
    if (!isAttached(placed.view)) window.contentView.addChildView(placed.view)
  }

  function detach(view: WebContentsView) {
    if (!window.isDestroyed() && isAttached(view)) window.contentView.removeChildView(view)
  }

  /** The window's keyboard is with its page or with the view. */
  const hasKeyboard = () =>
    placed !== undefined && !window.isDestroyed() && window.isFocused() && !window.webContents.isFocused()

  /** With a view that has the keyboard, Electron takes it from the whole window. */
  function passKeyboard(takeAway: () => void) {
    const isDue = hasKeyboard()
    takeAway()
    if (!isDue) return
    push(window, "quorvel.subscribeKeyboard", undefined)
    window.webContents.focus()
  }

  function focus() {
    if (placed && isViewAlive(placed.view) && placed.view.getVisible()) placed.view.webContents.focus()
  }

  const isAttached = (view: WebContentsView) => window.contentView.children.includes(view)

  /** See `Occlude`. */
  async function occlude(active: boolean, readyID?: string): Promise<OcclusionPreview | undefined> {
    if (active && readyID) return void uncover(readyID)
    cover = undefined
    if (!active) return void attach()

    const id = randomUUID()
    const view = placed?.view
    cover = { id, view }
    setTimeout(uncover, PICTURE_LIMIT_MS, id).unref()
    const image = view?.getVisible() && isAttached(view) ? await picture(view) : undefined
    if (cover?.id !== id || window.isDestroyed()) return undefined
    if (view && image) return { id, frames: [{ image, bounds: pageBounds(view) }] }
    uncover(id)
    return { id, frames: [] }
  }

  /** Takes the view away from what the page has drawn below it. */
  function uncover(id: string) {
    const view = cover?.id === id && cover.view
    if (view && isAttached(view)) passKeyboard(() => detach(view))
  }

  function pageBounds(view: WebContentsView): PageBounds {
    const zoom = window.webContents.getZoomFactor()
    const { x, y, width, height } = view.getBounds()
    return { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom }
  }

  /** The next page knows of no view, and has nothing drawn over one. */
  function reset() {
    claimed = cover = undefined
    clear()
  }

  window.on("resize", fit)
  window.once("closed", reset)
  window.webContents.on("render-process-gone", reset)
  window.webContents.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) reset()
  })

  return {
    claim,
    /** A claim for a view that is there. Answers whether it was placed. */
    show: (kind: ViewKind, view: WebContentsView, bounds: PageBounds, onLeave?: () => void) =>
      claim(kind, bounds).place(view, onLeave),
    /** Takes the view away if it is of that kind. The page in it lives on. */
    hide,
    /** Moves the view, or the claim for one, if it is of that kind. */
    resize,
    /** Whether the region is this view's. There its owner shows and hides it with `setVisible`, as its page loads or fails. */
    holds: (view: WebContentsView) => placed?.view === view,
    /** While something of the page is drawn over the region. */
    isCovered: () => cover !== undefined,
    /** Whether the user is in the view. */
    hasKeyboard,
    /** Gives the view the keyboard. */
    focus,
    occlude,
    /** After the window has closed, when the pages in its views have to end. */
    onClose: (listener: () => void) => void window.once("closed", listener)
  }
}

async function picture({ webContents }: WebContentsView) {
  const image = await webContents.capturePage().catch(logFailure("view", "failed to capture a covered view"))
  return image && !image.isEmpty() ? image.toDataURL() : undefined
}
