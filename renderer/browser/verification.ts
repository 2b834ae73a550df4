import { createEffect, createSignal, onCleanup } from "solid-js"
import type { ResearchBridge } from "#renderer/browser/bridge.ts"
import { createPageVisibility } from "#renderer/kit/page-visibility.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

const PAUSE_MS = 2500
const MAX_PAUSE_MS = 15_000
/** The pause after a check is this many times the duration of the check, which keeps the load below 1 % of a core. */
const PAUSE_FACTOR = 100

/** True while the page seems to show a captcha. It is checked only while this window is visible. */
export function watchForVerification(bridge: Pick<ResearchBridge, "verification">, isReady: () => boolean) {
  const isVisible = createPageVisibility()
  const [isSuspected, setSuspected] = createSignal(false)

  createEffect(() => {
    if (!isReady()) return void setSuspected(false)
    if (!isVisible()) return
    let hasEnded = false
    let timer = setTimeout(checkPage, PAUSE_MS)
    onCleanup(() => {
      clearTimeout(timer)
      hasEnded = true
    })

    async function checkPage() {
      const start = performance.now()
      const result = await bridge.verification().catch(logFailure("look for a verification"))
      if (hasEnded) return
      if (result) setSuspected(result.suspected)
      const pause = (performance.now() - start) * PAUSE_FACTOR
      timer = setTimeout(checkPage, Math.min(Math.max(pause, PAUSE_MS), MAX_PAUSE_MS))
    }
  })
  return isSuspected
}
