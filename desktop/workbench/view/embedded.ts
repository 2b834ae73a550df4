/** How strangers' pages are embedded: without the program's means, and with a zoom of their own. */
export const EMBEDDED = {
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  navigateOnDragDrop: false,
  zoomMode: "isolated"
} as const

/** Chromium's code for a load that was replaced or refused, not one that failed. */
export const ABORTED = -3
