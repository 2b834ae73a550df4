// Creates the main windows, connects their features, and restores them at the next start.

import { randomUUID } from "node:crypto"
import { app, BrowserWindow, type WebContents } from "electron"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import { write } from "#desktop/shell/log/log.ts"
import { wireContextMenu } from "#desktop/shell/menu/context.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"
import { frameOptions } from "#desktop/shell/window/frame.ts"
import {
  followMinimumSize,
  geometryKey,
  savedGeometry,
  saveGeometryOnChange,
  startInWelcomeSize
} from "#desktop/shell/window/geometry.ts"
import { pageUrl } from "#desktop/shell/window/page/address.ts"
import { wireNavigationPolicy } from "#desktop/shell/window/page/policy.ts"
import type { RecoveryActions } from "#desktop/shell/window/recovery/dialog.ts"
import { wireWindowRecovery } from "#desktop/shell/window/recovery/watch.ts"
import { createWindowRegistry } from "#desktop/shell/window/registry.ts"
import { reportShown } from "#desktop/shell/window/report-shown.ts"
import { askBeforeInterrupting, isAnswering, setAnswering } from "#desktop/shell/window/running-answer.ts"
import { delayCloseWhileSaving } from "#desktop/shell/window/unsaved.ts"
import { wireZoom } from "#desktop/shell/window/zoom.ts"

export type MainWindows = ReturnType<typeof createMainWindows>

interface MainWindowsInput {
  settings: Store
  preloadPath: string
  iconPath: string
  recovery: RecoveryActions
  /** Called when a window was closed and won't be restored. */
  onForget: (id: string) => void
}

const WINDOW_IDS_KEY = "windowIds"

export function createMainWindows({ settings, preloadPath, iconPath, recovery, onForget }: MainWindowsInput) {
  const registry = createWindowRegistry<BrowserWindow>({
    read: () => settings.get(WINDOW_IDS_KEY),
    write: (ids) => settings.set(WINDOW_IDS_KEY, ids),
    cleanUp(id) {
      settings.delete(geometryKey(id))
      onForget(id)
    }
  })
  const liveWindows = () => registry.all().filter(({ window }) => !window.isDestroyed())
  /** Whether closing a window quits the app, which continues without windows on macOS. */
  const closingQuits = () => process.platform !== "darwin" && liveWindows().length === 1 && !registry.isQuitting()

  function createMainWindow(id: string = randomUUID(), signedOut = false) {
    const { bounds, maximized } = savedGeometry(settings, id, registry.lastFocused())
    const window = new BrowserWindow({
      ...bounds,
      ...frameOptions(settings),
      show: false,
      autoHideMenuBar: true,
      title: "Quorvel",
      icon: iconPath,
      webPreferences: {
        preload: preloadPath,
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
        // By default, all windows with the same origin share a zoom factor, so a new window would reset that of the
        // others.
        zoomMode: "isolated"
      }
    })
    // Every feature of a window listens to its "closed" event.
    window.setMaxListeners(30)
    wireWindowRecovery(window, id, recovery)
    wireNavigationPolicy(window.webContents)
    wireContextMenu(window)
    followMinimumSize(window)
    saveGeometryOnChange(window, settings, id)
    window.on("close", (event) => {
      if (!closingQuits() || !isAnswering()) return
      event.preventDefault()
      askBeforeInterrupting("quit", () => app.quit())
    })
    // The new page reports what is running only once it has read it.
    setAnswering(window, isAnswering())
    delayCloseWhileSaving(window)

    registry.register(id, window)
    window.on("focus", () => registry.focused(id))
    window.once("closed", () => registry.closed(id))
    window.on("enter-full-screen", () => pushEvent(window, "onWindowFullscreenChanged", true))
    window.on("leave-full-screen", () => pushEvent(window, "onWindowFullscreenChanged", false))

    if (signedOut) startInWelcomeSize(window, maximized)
    wireWindowStartup(window, maximized && !signedOut)
    window
      .loadURL(pageUrl())
      .catch((error: unknown) => write("window", "page not loaded", { window: id, error }, "warn"))
    wireZoom(window, settings)
    return window
  }

  function restore(signedOut: boolean) {
    const ids = registry.persisted()
    return (ids.length > 0 ? ids : [randomUUID()]).map((id) => createMainWindow(id, signedOut))
  }

  return {
    restore,
    /** Opens a window. If none is open, which happens on macOS, it restores the last one with its tabs. */
    open: () => createMainWindow(liveWindows().length === 0 ? registry.persisted()[0] : undefined),
    all: () => liveWindows().map(({ window }) => window),
    owner: (page: WebContents) => liveWindows().find(({ window }) => window.webContents === page),
    lastFocused: registry.lastFocused,
    ids: registry.persisted,
    setQuitting: registry.setQuitting
  }
}

export function bringForward(window: BrowserWindow) {
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
}

/** Shows the window at the first of these events, because some systems never emit "ready-to-show". */
function wireWindowStartup(window: BrowserWindow, maximized: boolean) {
  const { promise, resolve } = Promise.withResolvers<unknown>()
  window.once("ready-to-show", () => resolve(true))
  window.webContents.once("did-finish-load", () => resolve(true))
  // The dialog that reports the failure needs a visible window.
  window.webContents.once("did-fail-load", resolve).once("render-process-gone", resolve)
  void promise.then(() => {
    if (window.isDestroyed()) return
    if (maximized) window.maximize()
    window.show()
    reportShown()
  })
}
