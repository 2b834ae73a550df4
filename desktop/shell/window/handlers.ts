/*
 * Builds the table of handlers that carry out requests on the calling window. A handler takes the
 * window, or the account folder, from its first argument and passes it on to the window functions,
 * so little is decided here. Zoom and colour preferences go to the given store. Routes for new
 * windows wait in one object that the opening and the consuming handler share.
 */
import type { BrowserWindow } from "electron"
import type { TitlebarTheme } from "#common/bridge/bridge.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"
import { isFrameless, setBackgroundColor, setTitlebar } from "#desktop/shell/window/frame.ts"
import { setEntryStage } from "#desktop/shell/window/geometry.ts"
import { setForceFocus } from "#desktop/shell/window/page/force-focus.ts"
import { setAnswering } from "#desktop/shell/window/running-answer.ts"
import { createSessionWindowRoutes } from "#desktop/shell/window/session-route.ts"
import { setTyping } from "#desktop/shell/window/typing.ts"
import { bringForward, type MainWindows } from "#desktop/shell/window/windows.ts"
import { isPinchZoomEnabled, setPinchZoomEnabled, setZoomFactor } from "#desktop/shell/window/zoom.ts"

/** `onColors` is called with the colour mode of a window when it changes. */
export function windowHandlers(
  windows: MainWindows,
  settings: Store,
  onColors: (window: BrowserWindow, mode: TitlebarTheme["mode"]) => void
) {
  // Created once per call of this function. A route opened through one table can't be consumed
  // through another, because each has its own pending routes.
  const routes = createSessionWindowRoutes(windows.open)
  return {
    isWindowFrameless: isFrameless,
    getWindowFocused: ({ window }) => window.isFocused(),
    getWindowFullscreen: ({ window }) => window.isFullScreen(),
    showWindow: ({ window }) => window.show(),
    setWindowFocus: ({ window }) => bringForward(window),
    setBackgroundColor: ({ window }, color) => setBackgroundColor(window, settings, color),
    // Within the body, `setTitlebar` is the imported function, because a method's name isn't in
    // scope there.
    setTitlebar({ window }, theme) {
      setTitlebar(window, theme)
      onColors(window, theme.mode)
    },
    setAnswering: ({ window }, isRunning) => setAnswering(window, isRunning),
    setTyping: ({ window }, isTyping) => setTyping(window, isTyping),
    setForceFocus: ({ window }, enabled) => setForceFocus(window.webContents, enabled),
    getZoomFactor: ({ window }) => window.webContents.getZoomFactor(),
    setZoomFactor: ({ window }, factor) => setZoomFactor(window, factor),
    getPinchZoomEnabled: () => isPinchZoomEnabled(settings),
    // Pinch zoom is one setting for the whole app, so the change goes to all windows and not just
    // to the caller's.
    setPinchZoomEnabled: (_, enabled) => setPinchZoomEnabled(windows.all(), settings, enabled),
    // An invalid route throws before a window is created. The new window itself isn't returned to
    // the caller.
    openSessionWindow: ({ folder }, route) => void routes.open(route, folder()),
    // Uses up the route even if the account doesn't match, so a second call returns undefined.
    consumeSessionRoute: ({ window, folder }) => routes.consume(window, folder()),
    "quorvel.entryStage": ({ window }, stage) => setEntryStage(window, stage)
  } satisfies Partial<Handlers>
}
