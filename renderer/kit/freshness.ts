// Whether an answer that was waited for is still wanted.

import { getOwner, onCleanup, untrack } from "solid-js"

/**
 * `hold` before an `await`, ask its answer afterwards. It says no once the scope or the account is another, the work
 * has been voided, or the reactive owner has ended.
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

  /** For work of which only the newest counts. */
  function supersede() {
    invalidate()
    return hold()
  }

  return { hold, invalidate, supersede }
}
