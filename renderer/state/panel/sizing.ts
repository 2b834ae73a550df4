import { createSignal, onCleanup } from "solid-js"

const SETTLE_MS = 120

/** Reports whether a panel is being resized, so that its transitions can be turned off meanwhile. */
export function createSizing() {
  const [active, setActive] = createSignal(false)
  let timer: number | undefined

  function set(value: boolean) {
    clearTimeout(timer)
    setActive(value)
  }
  const start = () => set(true)
  const stop = () => set(false)

  function touch() {
    start()
    timer = window.setTimeout(stop, SETTLE_MS)
  }

  const listeners = new AbortController()
  for (const type of ["pointerup", "pointercancel", "blur"]) addEventListener(type, stop, { signal: listeners.signal })
  onCleanup(() => {
    listeners.abort()
    clearTimeout(timer)
  })

  /** Returns the props for the resize handle. */
  const dragProps = (resize: (size: number) => void) => ({
    onPointerDown: start,
    onResize(size: number) {
      touch()
      resize(size)
    }
  })

  return { active, start, touch, dragProps }
}
