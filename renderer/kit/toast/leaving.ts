// The two ways in which a toast closes without a button: its time runs out, or the user swipes it away.

import { createEffect, createMemo, createSignal, on, onCleanup } from "solid-js"
import { createPageVisibility } from "#renderer/kit/page-visibility.ts"
import type { ToastOptions } from "#renderer/kit/toast/toast.ts"

const defaultDurationMs = 5000
const swipeThreshold = 45

/** Counts only time in which the toast can be read, and starts again when the toast is repeated. */
export function createLifetime(options: () => ToastOptions, onOver: () => void, held: () => boolean) {
  const isVisible = createPageVisibility()

  const stopped = createMemo(() => held() || !isVisible())
  createEffect(
    on(options, ({ persistent, duration = defaultDurationMs }) => {
      if (persistent || duration === Infinity) return
      let remainingMs = duration
      createEffect(() => {
        if (stopped()) return
        const since = performance.now()
        const timer = setTimeout(onOver, remainingMs)
        onCleanup(() => {
          clearTimeout(timer)
          remainingMs -= performance.now() - since
        })
      })
    })
  )
}

/** Swipes go downwards only. A drag that selects text is no swipe. */
export function createSwipe(onSwiped: () => void) {
  const [distance, setDistance] = createSignal(0)
  const [active, setActive] = createSignal(false)

  function start(press: PointerEvent & { currentTarget: HTMLElement; target: Element }) {
    if (press.button !== 0 || press.target.closest("button")) return
    const card = press.currentTarget
    const listeners = new AbortController()
    const selecting = () => Boolean(getSelection()?.toString()) && card.contains(getSelection()?.anchorNode ?? null)
    const move = ({ clientY }: PointerEvent) => setDistance(selecting() ? 0 : Math.max(0, clientY - press.clientY))
    const end = ({ type }: PointerEvent) => {
      listeners.abort()
      setActive(false)
      if (type === "pointerup" && distance() >= swipeThreshold) onSwiped()
      else setDistance(0)
    }
    setActive(true)
    window.addEventListener("pointermove", move, listeners)
    window.addEventListener("pointerup", end, listeners)
    window.addEventListener("pointercancel", end, listeners)
  }

  return { distance, active, start }
}
