/*
 * Runs the commands of the desktop menu by looking up the action's name in one table. Each entry
 * receives the window, which may be missing, and the callbacks for the whole application. Window
 * commands do nothing without a window, whereas edit commands go to whatever page has the focus.
 * Quitting and relaunching are passed to a question about interrupting first.
 */
import { app, type BrowserWindow, webContents } from "electron"
import { ZOOM } from "#common/bridge/bridge.ts"
import type { DesktopMenuAction } from "#common/native/desktop-menu.ts"
import { askBeforeInterrupting } from "#desktop/shell/window/running-answer.ts"
import { setZoomFactor } from "#desktop/shell/window/zoom.ts"

/** Actions that don't need a window. */
export interface ApplicationActions {
  checkForUpdates: () => void
  relaunch: () => void
  newWindow: () => BrowserWindow
}

type Action = (window: BrowserWindow | undefined, application: ApplicationActions) => void

/**
 * Adapts a function that needs a window to the table's signature, so that its entries need no
 * check of their own.
 */
const onWindow =
  (act: (window: BrowserWindow) => void): Action =>
  (window) =>
    window && act(window)
/**
 * The current factor is read when the command runs, not when the table is built, so repeated
 * commands add up.
 */
const zoomBy = (step: number) => onWindow((window) => setZoomFactor(window, window.webContents.getZoomFactor() + step))
/** The focus may be in a view on top of the window's page. */
const edit =
  (command: "undo" | "redo" | "cut" | "copy" | "paste" | "delete" | "selectAll"): Action =>
  (window) =>
    (webContents.getFocusedWebContents() ?? window?.webContents)?.[command]()

/**
 * The record type makes the compiler demand an entry for each action.
 */
const ACTIONS: Record<DesktopMenuAction, Action> = {
  "app.checkForUpdates": (_, application) => application.checkForUpdates(),
  "app.relaunch": (_, application) => askBeforeInterrupting("relaunch", application.relaunch),
  "app.quit": () => askBeforeInterrupting("quit", () => app.quit()),
  "window.new": (_, application) => application.newWindow(),
  "window.close": onWindow((window) => window.close()),
  "window.minimize": onWindow((window) => window.minimize()),
  "window.toggleMaximize": onWindow((window) => (window.isMaximized() ? window.unmaximize() : window.maximize())),
  "view.reload": onWindow((window) => window.webContents.reload()),
  "view.toggleDevTools": onWindow((window) => window.webContents.toggleDevTools()),
  "view.resetZoom": onWindow((window) => setZoomFactor(window, 1)),
  "view.zoomIn": zoomBy(ZOOM.step),
  "view.zoomOut": zoomBy(-ZOOM.step),
  "view.toggleFullscreen": onWindow((window) => window.setFullScreen(!window.isFullScreen())),
  "edit.undo": edit("undo"),
  "edit.redo": edit("redo"),
  "edit.cut": edit("cut"),
  "edit.copy": edit("copy"),
  "edit.paste": edit("paste"),
  "edit.delete": edit("delete"),
  "edit.selectAll": edit("selectAll")
}

export function runDesktopMenuAction(
  window: BrowserWindow | undefined,
  action: DesktopMenuAction,
  application: ApplicationActions
) {
  // Ignores unknown names. A plain lookup would also find inherited members such as "toString".
  if (Object.hasOwn(ACTIONS, action)) ACTIONS[action](window, application)
}
