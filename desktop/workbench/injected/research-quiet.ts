import type { Injected } from "#desktop/workbench/injected/contract.ts"

const QUIET_MS = 300
const TIMEOUT_MS = 2000

/** Waits for a pause between DOM changes, because pages render fetched data in several steps. */
const quiet: Injected<"research-quiet"> = () =>
  new Promise((resolve) => {
    const end = () => {
      observer.disconnect()
      clearTimeout(limit)
      clearTimeout(pause)
      resolve()
    }
    const limit = setTimeout(end, TIMEOUT_MS)
    let pause = setTimeout(end, QUIET_MS)
    const observer = new MutationObserver(() => {
      clearTimeout(pause)
      pause = setTimeout(end, QUIET_MS)
    })
    observer.observe(document, { childList: true, subtree: true, characterData: true })
  })
export default quiet
