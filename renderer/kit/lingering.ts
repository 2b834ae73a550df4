import { createEffect, createSignal, onCleanup } from "solid-js"

const LINGER_MS = 1000

/** Stays true for a moment after `value` turns false, so that something that changes with every key doesn't flicker. */
export function createLingering(value: () => boolean) {
  const [lingers, setLingers] = createSignal(false)
  createEffect(() => {
    if (value()) return setLingers(true)
    const timer = setTimeout(() => setLingers(false), LINGER_MS)
    onCleanup(() => clearTimeout(timer))
  })
  return () => value() || lingers()
}
