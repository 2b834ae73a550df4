import type { WebContents } from "electron"

/** The web preferences for embedded web pages: sandboxed, and with their own zoom. */
export const EMBEDDED_PREFERENCES = {
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  navigateOnDragDrop: false,
  // The page would otherwise take the keyboard focus when it arrives, while the user types elsewhere.
  focusOnNavigation: false,
  zoomMode: "isolated"
} as const

/** Chromium's error code for an aborted load, for example by another navigation. It is not a failure. */
export const ERROR_ABORTED = -3

/**
 * Calls `listener` whenever a document has loaded. Electron emits "did-finish-load" also for the error page that takes
 * the place of a document, with the address of that document.
 */
export function onDocumentLoaded(page: WebContents, listener: () => void) {
  let isErrorPage = false
  page.on("did-fail-load", (_event, code, _reason, _url, isMainFrame) => {
    isErrorPage ||= isMainFrame && code !== ERROR_ABORTED
  })
  page.on("did-navigate", () => void (isErrorPage = false))
  page.on("did-finish-load", () => isErrorPage || listener())
}
