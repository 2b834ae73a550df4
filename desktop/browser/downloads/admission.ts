import type { ResearchDownload } from "#desktop/browser/downloads/download.ts"
import { say } from "#desktop/local/say.ts"

const MOST_AT_ONCE = 5
const MOST_A_MINUTE = 30

/** Why one more file may not be loaded now. What has failed is not held against it. */
export function downloadAdmissionError(records: Pick<ResearchDownload, "status" | "startedAt">[], now: number) {
  const running = records.filter(({ status }) => status === "downloading")
  const recent = records.filter(
    ({ status, startedAt }) => (status === "completed" || status === "downloading") && startedAt > now - 60_000
  )
  if (running.length < MOST_AT_ONCE && recent.length < MOST_A_MINUTE) return undefined
  return say("downloadsTooMany", { minute: MOST_A_MINUTE, once: MOST_AT_ONCE })
}
