// What reaches a running app from outside: a second start, a click on its icon in the dock, a link.

import { app } from "electron"
import { push } from "#desktop/shell/bridge/push.ts"
import { bringForward, type MainWindows } from "#desktop/shell/window/windows.ts"

const LINK_SCHEME = "kestrune"

/** Must run before the app is ready; `started` settles once the first windows exist. */
export function wireLaunches(windows: MainWindows, started: Promise<unknown>, isQuitting: () => boolean) {
  async function present(values: readonly string[]) {
    await started
    if (isQuitting()) return
    const window = windows.lastFocused() ?? windows.open()
    const links = values.filter(isLink)
    const send = () => links.length > 0 && push(window, "onDeepLink", links)
    if (window.webContents.isLoadingMainFrame()) return void window.webContents.once("did-finish-load", send)
    bringForward(window)
    send()
  }

  if (app.isPackaged) app.setAsDefaultProtocolClient(LINK_SCHEME)
  if (process.argv.some(isLink)) void present(process.argv)
  app.on("second-instance", (_, values) => void present(values))
  app.on("activate", () => void present([]))
  app.on("open-url", (event, url) => {
    event.preventDefault()
    void present([url])
  })
}

const isLink = (value: string) => value.startsWith(`${LINK_SCHEME}://`)
