// Handles events that reach a running app from outside: a second start, a click on the icon in the dock, a link.

import { app, type BrowserWindow } from "electron"
import type { DesktopShutdown } from "#desktop/shell/application/shutdown.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { runWaitingCommand } from "#desktop/shell/menu/menu.ts"
import { bringForward, type MainWindows } from "#desktop/shell/window/windows.ts"

const LINK_SCHEME = "kestrune"

/** Must run before the app is ready. `windowsOpened` settles when the first windows exist. */
export function wireLaunches(
  windows: MainWindows,
  windowsOpened: Promise<unknown>,
  { isFinishing, reopenAfterQuit }: Pick<DesktopShutdown, "isFinishing" | "reopenAfterQuit">
) {
  // The links wait here until the page fetches them, because it may still be loading, or may be reloaded by a sign-in.
  const waitingLinks = new WeakMap<BrowserWindow, string[]>()

  async function handleLaunch(values: readonly string[]) {
    const links = values.filter(isLink)
    if (reopenAfterQuit(links)) return
    await windowsOpened
    // The user has quit the app since then, so it doesn't start again.
    if (isFinishing()) return
    const window = windows.lastFocused() ?? windows.open()
    waitingLinks.set(window, [...(waitingLinks.get(window) ?? []), ...links])
    if (links.length > 0) pushEvent(window, "bridge.onLinksWaiting", null)
    if (!window.webContents.isLoadingMainFrame()) bringForward(window)
  }

  if (app.isPackaged) app.setAsDefaultProtocolClient(LINK_SCHEME)
  if (process.argv.some(isLink)) void handleLaunch(process.argv)
  app.on("second-instance", (_, values) => void handleLaunch(values))
  app.on("activate", () => void handleLaunch([]))
  app.on("open-url", (event, url) => {
    event.preventDefault()
    void handleLaunch([url])
  })

  return {
    // The page asks as soon as it has started and the user is signed in.
    "bridge.takeLinks"({ window }) {
      runWaitingCommand(window)
      const links = waitingLinks.get(window) ?? []
      waitingLinks.delete(window)
      return links
    }
  } satisfies Partial<Handlers>
}

export const isLink = (value: string) => value.startsWith(`${LINK_SCHEME}://`)
