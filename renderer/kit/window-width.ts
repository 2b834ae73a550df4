import { createSignal, onCleanup } from "solid-js"

/** Up to this width, a window gets the layout for phones. */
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
