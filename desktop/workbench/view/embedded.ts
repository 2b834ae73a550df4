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
