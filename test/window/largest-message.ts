// Measures the largest message between the desktop host and its browser. Large data must not use their only pipe,
// because it would delay every key press.

import { readFileSync } from "node:fs"
import { join } from "node:path"
import { findBrowser } from "#desktop/host/machine.ts"

/** The environment of an app whose messages are measured. */
export const measured = {
  DESKTOP_HOST_BROWSER: join(import.meta.dirname, "measured-browser.mjs"),
  MEASURED_BROWSER: findBrowser()
}

/** The size of the largest message so far, in bytes. */
export const largestMessage = (userData: string) =>
  Number(readFileSync(join(userData, "Browser", "largest-message"), "utf8"))
