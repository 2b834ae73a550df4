import { createSignal, onCleanup } from "solid-js"

/** Below this width a window counts as a phone's. */
export const DESKTOP_WIDTH = 768

export const createWindowWidth = () => createMeasure(() => innerWidth)
export const createWindowHeight = () => createMeasure(() => innerHeight)

function createMeasure(read: () => number) {
  const [size, setSize] = createSignal(read())
  const measure = () => setSize(read())
  addEventListener("resize", measure)
  onCleanup(() => removeEventListener("resize", measure))
  return size
}
