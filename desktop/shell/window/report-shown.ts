// Reports to the start script that the user sees a window or an error. Without the report, the script tries another way
// to open the app.

import { writeFileSync } from "node:fs"
import { logFailure } from "#desktop/shell/log/log.ts"

let reportFile = process.env["QUORVEL_SHOWN_FILE"]
// Removed from the environment, because a relaunched app and the user's commands must not report to the script.
delete process.env["QUORVEL_SHOWN_FILE"]

export function reportShown() {
  try {
    if (reportFile) writeFileSync(reportFile, "")
  } catch (error) {
    logFailure("window", "failed to report the first window")(error)
  }
  reportFile = undefined
}
