import { type Accessor, createComputed, onCleanup } from "solid-js"

/** Tells an asynchronous step whether the user has left the session since it began, even if only briefly. */
export function createSessionOwnership(sessionKey: Accessor<string>) {
  let lastKey = sessionKey()
  let generation = 0

  function key() {
    if (lastKey !== sessionKey()) generation++
    lastKey = sessionKey()
    return `${generation}:${lastKey}`
  }

  function capture() {
    const captured = key()
    const current = () => key() === captured
    return { key: captured, current, run: <Result>(action: () => Result) => (current() ? action() : undefined) }
  }

  createComputed(key)
  onCleanup(() => generation++)
  return { key, capture }
}
