import { createSignal, onCleanup } from "solid-js"
import type { ResearchDownloadItem } from "#common/bridge/browser.ts"
import { snapshot } from "#renderer/kit/state.ts"

const NOTICE_MS = 7000

/**
 * The file that has just arrived, for as long as it is news. No toast tells of it: that would lie over the page, which
 * nobody could use meanwhile.
 */
export function createArrivals() {
  const [item, setItem] = createSignal<ResearchDownloadItem>()
  let known: Set<string> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(timer))

  function follow(downloads: readonly ResearchDownloadItem[]) {
    const completed = downloads.filter(({ state }) => state === "completed")
    // What was there before the panel is no news.
    const arrived = known && completed.find(({ id }) => !known?.has(id))
    known = new Set(completed.map(({ id }) => id))
    if (!arrived) return
    clearTimeout(timer)
    timer = setTimeout(dismiss, NOTICE_MS)
    setItem(snapshot(arrived))
  }

  const dismiss = () => void setItem(undefined)

  return { item, follow, dismiss }
}
