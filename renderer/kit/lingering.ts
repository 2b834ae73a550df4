import { createEffect, createSignal, onCleanup } from "solid-js"

const LINGER_MS = 1000

/** True as long as `value` is and a moment longer, so that what changes at every key doesn't blink. */
export function createLingering(value: () => boolean) {
  const [lingers, setLingers] = createSignal(false)
  createEffect(() => {
    if (value()) return setLingers(true)
    const timer = setTimeout(() => setLingers(false), LINGER_MS)
    onCleanup(() => clearTimeout(timer))
  })
  return () => value() || lingers()
}
