import { onCleanup } from "solid-js"
import type { ServerScope } from "#renderer/platform/scope.ts"

/**
 * Every window hears a server's events, but only one may record them and ring. It is the one that had the focus last,
 * since that knows what the user is looking at. Answers whether it is this one.
 */
export function holdAttention(scope: ServerScope) {
  // A page that is served over plain HTTP from another computer has no locks.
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
    // Rejects when another window has taken the lock: this one then waits its turn again.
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
  // A page on its way out can no longer take the lock that another one leaves to it.
  addEventListener("pagehide", withdraw)
  onCleanup(() => {
    removeEventListener("focus", onFocus)
    removeEventListener("pagehide", withdraw)
    withdraw()
  })
  return () => held
}
