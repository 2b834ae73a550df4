import { type Accessor, createComputed, onCleanup } from "solid-js"

/** Lets an asynchronous step drop its effect once the user has left the session, even if she has come back since. */
export function createSessionOwnership(sessionKey: Accessor<string>) {
  let held = sessionKey()
  let generation = 0

  function key() {
    if (held !== sessionKey()) generation++
    held = sessionKey()
    return `${generation}:${held}`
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
