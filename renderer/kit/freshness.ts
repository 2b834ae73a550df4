// Tells whether the result of an `await` is still wanted.

import { getOwner, onCleanup, untrack } from "solid-js"

/**
 * Call `hold` before an `await`, and the function it returns afterwards. That returns false once the scope or account
 * has changed, `invalidate` was called, or the reactive owner was disposed.
 */
export function createFreshness(watched: { scope?: () => string; account?: () => string } = {}) {
  let generation = 0
  let hasEnded = false
  if (getOwner()) onCleanup(() => (hasEnded = true))
  const read = () => untrack(() => JSON.stringify([generation, watched.scope?.(), watched.account?.()]))

  function hold() {
    const before = read()
    return () => !hasEnded && read() === before
  }

  function invalidate() {
    generation++
  }

  /** For work of which only the latest run counts. */
  function supersede() {
    invalidate()
    return hold()
  }

  return { hold, invalidate, supersede }
}
