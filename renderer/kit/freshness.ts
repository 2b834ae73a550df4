// Checks after an `await` whether its result is still needed.

import { getOwner, onCleanup, untrack } from "solid-js"

/**
 * Call `capture` before an `await`, and the function that it returns afterwards. That function returns false once the
 * scope or account has changed, `invalidate` was called, or the reactive owner was disposed.
 */
export function createFreshness(watched: { scope?: () => string; account?: () => string } = {}) {
  let generation = 0
  let hasEnded = false
  if (getOwner()) onCleanup(() => (hasEnded = true))
  const read = () => untrack(() => JSON.stringify([generation, watched.scope?.(), watched.account?.()]))

  function capture() {
    const before = read()
    return () => !hasEnded && read() === before
  }

  function invalidate() {
    generation++
  }

  /** For work of which only the latest run counts. */
  function supersede() {
    invalidate()
    return capture()
  }

  return { capture, invalidate, supersede }
}
