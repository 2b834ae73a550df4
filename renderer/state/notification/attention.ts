import { onCleanup } from "solid-js"
import type { ServerScope } from "#renderer/platform/scope.ts"

/**
 * All windows receive a server's events, but only one may record them and play sounds: the one that was focused last.
 * Returns a function that tells whether it is this window.
 */
export function holdAttention(scope: ServerScope) {
  // Browsers provide no locks to pages from another computer over plain HTTP.
  if (!navigator.locks) return () => true
  let claim = new AbortController()
  let held = false

  function request(steal: boolean) {
    claim.abort()
    claim = new AbortController()
    const { signal } = claim
    const hold = () =>
      new Promise((release) => {
        if (signal.aborted) return release(undefined)
        held = true
        signal.addEventListener("abort", release)
      })
    // Rejects when another window steals the lock. This window then waits for it again.
    navigator.locks.request(`attention:${scope}`, steal ? { steal } : { signal }, hold).catch((error: unknown) => {
      if (signal.aborted) return
      held = !(error instanceof DOMException && error.name === "AbortError")
      if (held) console.warn("[notification] no lock, so every window rings", error)
      else request(false)
    })
  }

  const onFocus = () => held || request(true)
  function withdraw() {
    claim.abort()
    held = false
  }
  request(document.hasFocus())
  addEventListener("focus", onFocus)
  // Gives up the lock before the page is closed, when it could no longer react.
  addEventListener("pagehide", withdraw)
  onCleanup(() => {
    removeEventListener("focus", onFocus)
    removeEventListener("pagehide", withdraw)
    withdraw()
  })
  return () => held
}
