// What is large must not travel between the desktop host and its browser: their one pipe carries the window's every key.

import { readFileSync } from "node:fs"
import { join } from "node:path"
import { findBrowser } from "#desktop/host/machine.ts"

/** Variables for an app whose messages are measured. */
export const measured = {
  DESKTOP_HOST_BROWSER: join(import.meta.dirname, "measured-browser.mjs"),
  MEASURED_BROWSER: findBrowser()
}

/** The bytes of the largest so far. */
export const largestMessage = (userData: string) =>
  Number(readFileSync(join(userData, "Browser", "largest-message"), "utf8"))
