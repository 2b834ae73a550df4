// Restores a window's position and size, and makes it smaller during the sign-in.

import { type BrowserWindow, type Rectangle, screen } from "electron"
import type { EntryStage } from "#common/bridge/account.ts"
import { isRecord } from "#common/json.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"
import { fitInto, minimumSizeOn } from "#desktop/shell/window/fit.ts"

const DEFAULT_SIZE = { width: 1280, height: 800 }
/** The height of a title bar. */
const CASCADE_OFFSET = 32
const SAVE_DELAY_MS = 500

/** The normal position and size of windows that are currently small. */
const workbenchGeometries = new WeakMap<BrowserWindow, ReturnType<typeof geometryOf>>()

export const geometryKey = (id: string) => `windowState:${id}`

export function savedGeometry(settings: Store, id: string, previous: BrowserWindow | undefined) {
  const saved = settings.get(geometryKey(id))
  if (!isRecord(saved) || !isRectangle(saved["bounds"]))
    return { bounds: previous ? boundsBelow(previous) : defaultSize(), maximized: false }
  // The display may have been disconnected or replaced by a smaller one.
  const { workArea } = screen.getDisplayMatching(saved["bounds"])
  return { bounds: fitInto(workArea, saved["bounds"]), maximized: saved["maximized"] === true }
}

/** Limits the default size to the display, since small laptops have less space. The system chooses the position. */
function defaultSize() {
  const { width, height } = screen.getPrimaryDisplay().workAreaSize
  return { width: Math.min(DEFAULT_SIZE.width, width), height: Math.min(DEFAULT_SIZE.height, height) }
}

/** Windows may be smaller on a small display, also when they are moved there later. */
export function followMinimumSize(window: BrowserWindow) {
  const update = () => !workbenchGeometries.has(window) && setMinimumSize(window, window.getBounds())
  window.on("move", update)
  update()
}

function setMinimumSize(window: BrowserWindow, bounds: Rectangle) {
  const { width, height } = minimumSizeOn(screen.getDisplayMatching(bounds).workAreaSize)
  const [knownWidth, knownHeight] = window.getMinimumSize()
  if (width !== knownWidth || height !== knownHeight) window.setMinimumSize(width, height)
}

/** Places a new window so that the title bar of the previous one stays visible. */
function boundsBelow(previous: BrowserWindow) {
  const { bounds } = workbenchGeometries.get(previous) ?? geometryOf(previous)
  const { workArea } = screen.getDisplayMatching(bounds)
  return fitInto(workArea, { x: bounds.x + CASCADE_OFFSET, y: bounds.y + CASCADE_OFFSET, ...DEFAULT_SIZE })
}

export function saveGeometryOnChange(window: BrowserWindow, settings: Store, id: string) {
  let timer: NodeJS.Timeout | undefined
  const save = () => {
    clearTimeout(timer)
    if (!window.isDestroyed()) settings.set(geometryKey(id), workbenchGeometries.get(window) ?? geometryOf(window))
  }
  const saveSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(save, SAVE_DELAY_MS)
  }
  window.on("resize", saveSoon).on("move", saveSoon).on("close", save)
}

export function setEntryStage(window: BrowserWindow, stage: EntryStage) {
  if (window.isDestroyed()) return
  if (stage === "workbench") return restoreWorkbench(window)
  if (!workbenchGeometries.has(window)) workbenchGeometries.set(window, geometryOf(window))
  if (window.isMaximized()) window.unmaximize()
  // Some systems ignore a new size for a window that can't be resized.
  window.setResizable(true)
  makeSmall(window, stage)
  window.setMaximizable(false)
  window.setResizable(false)
}

/**
 * Opens a new window in the size for which its page will ask, so that it doesn't jump. The window can still be resized,
 * so that an error message has enough space.
 */
export function startInWelcomeSize(window: BrowserWindow, maximized: boolean) {
  workbenchGeometries.set(window, { bounds: window.getNormalBounds(), maximized })
  makeSmall(window, "welcome")
}

function makeSmall(window: BrowserWindow, stage: Exclude<EntryStage, "workbench">) {
  window.setMinimumSize(320, 400)
  if (stage === "welcome") window.setSize(400, 500)
  else window.setSize(480, 600)
  window.center()
}

function restoreWorkbench(window: BrowserWindow) {
  const workbench = workbenchGeometries.get(window)
  if (!workbench) return
  workbenchGeometries.delete(window)
  window.setResizable(true)
  window.setMaximizable(true)
  setMinimumSize(window, workbench.bounds)
  window.setBounds(workbench.bounds)
  if (workbench.maximized) window.maximize()
}

const geometryOf = (window: BrowserWindow) => ({ bounds: window.getNormalBounds(), maximized: window.isMaximized() })

const isRectangle = (value: unknown): value is Rectangle =>
  isRecord(value) && ["x", "y", "width", "height"].every((name) => Number.isInteger(value[name]))
