import { createEffect, createSignal, onCleanup } from "solid-js"
import { failed } from "#renderer/platform/failed.ts"
import type { ResearchBridge } from "./bridge.ts"

const WATCH_MS = 2500

/** True while the page seems to ask whether a human is there. It is looked at only while somebody can see it. */
export function watchForVerification(bridge: ResearchBridge, isReady: () => boolean) {
  const isVisible = createPageVisibility()
  const [isSuspected, setSuspected] = createSignal(false)
  createEffect(() => {
    if (!isReady()) return void setSuspected(false)
    if (!isVisible()) return
    let isLooking = false
    let hasEnded = false
    async function look() {
      if (isLooking) return
      isLooking = true
      const reading = await bridge.verification().catch(failed("look for a verification"))
      isLooking = false
      if (reading && !hasEnded) setSuspected(reading.suspected)
    }
    const timer = setInterval(() => void look(), WATCH_MS)
    onCleanup(() => {
      clearInterval(timer)
      hasEnded = true
    })
  })
  return isSuspected
}

function createPageVisibility() {
  const [isVisible, setVisible] = createSignal(!document.hidden)
  const follow = () => setVisible(!document.hidden)
  document.addEventListener("visibilitychange", follow)
  onCleanup(() => document.removeEventListener("visibilitychange", follow))
  return isVisible
}
