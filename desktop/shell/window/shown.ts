// Tells the script that has started the app that the user sees something of it. Told nothing, it opens the app otherwise.

import { writeFileSync } from "node:fs"
import { logFailure } from "#desktop/shell/log/log.ts"

let report = process.env["QUORVEL_SHOWN_FILE"]
// Neither a relaunched app nor the user's commands have anybody to tell.
delete process.env["QUORVEL_SHOWN_FILE"]

export function reportShown() {
  try {
    if (report) writeFileSync(report, "")
  } catch (error) {
    logFailure("window", "failed to report the first window")(error)
  }
  report = undefined
}
