// A switch replaces the storage token and the agent server's password, and a page gets the new ones only by loading.

import type { BrowserWindow } from "electron"
import type { DesktopAccount } from "#common/bridge/account.ts"
import { push } from "#desktop/shell/bridge/push.ts"

export function createAccountPages(windows: () => BrowserWindow[]) {
  const stale = new Set<BrowserWindow>()

  return {
    /** A page that finds its token refused loads itself again, and is then not loaded a second time. */
    expire() {
      for (const window of windows()) {
        if (stale.has(window)) continue
        stale.add(window)
        const onNavigation = ({ isMainFrame, isSameDocument }: { isMainFrame: boolean; isSameDocument: boolean }) => {
          if (!isMainFrame || isSameDocument) return
          stale.delete(window)
          window.webContents.off("did-start-navigation", onNavigation)
        }
        window.webContents.on("did-start-navigation", onNavigation)
      }
    },

    isStale: (window: BrowserWindow) => stale.has(window),

    reloadStale() {
      for (const window of stale) if (!window.isDestroyed()) window.webContents.reload()
      stale.clear()
    },

    /** A stale page would draw the new account over the earlier one's data. */
    broadcast(account: DesktopAccount | null) {
      for (const window of windows()) if (!stale.has(window)) push(window, "quorvel.subscribeAccount", account)
    }
  }
}
