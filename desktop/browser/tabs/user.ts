// What the user does in a tab with keys and the right mouse button, as in any browser.

import { type BrowserWindow, Menu } from "electron"
import { RESEARCH_BROWSER_START_URL } from "#common/product.ts"
import { type KeyCommand, keyCommand } from "#desktop/browser/tabs/keys.ts"
import { researchMenu } from "#desktop/browser/tabs/menu.ts"
import type { ResearchTab } from "#desktop/browser/tabs/tab.ts"

interface Actions {
  window: BrowserWindow
  open(address: string): void
  /** The active tab, which has the keys. */
  close(): void
}

const ZOOM = { step: 0.1, least: 0.5, most: 2 }

export function followUser({ page, reload }: ResearchTab, { window, open, close }: Actions) {
  const { navigationHistory: history } = page

  page.on("before-input-event", (event, input) => {
    const command = keyCommand(input)
    // What can't be done now is the page's key.
    if (!command || (command === "back" && !history.canGoBack()) || (command === "forward" && !history.canGoForward()))
      return
    event.preventDefault()
    // A page must not end within its own event.
    setImmediate(() => page.isDestroyed() || COMMANDS[command]())
  })
  page.on("context-menu", (_event, place) => Menu.buildFromTemplate(researchMenu(page, place, open)).popup({ window }))

  const zoom = (factor: number) =>
    page.setZoomFactor(Math.min(Math.max(Math.round(factor * 100) / 100, ZOOM.least), ZOOM.most))
  const COMMANDS: Record<KeyCommand, () => void> = {
    reload,
    "reload-anew": () => page.reloadIgnoringCache(),
    back: () => history.goBack(),
    forward: () => history.goForward(),
    "new-tab": () => open(RESEARCH_BROWSER_START_URL),
    "close-tab": close,
    "zoom-in": () => zoom(page.getZoomFactor() + ZOOM.step),
    "zoom-out": () => zoom(page.getZoomFactor() - ZOOM.step),
    "no-zoom": () => zoom(1)
  }
}
