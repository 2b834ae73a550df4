import { createSignal, onCleanup } from "solid-js"

/** Below this width a window counts as a phone's. */
export const DESKTOP_WIDTH = 768

export function createWindowWidth() {
  const [width, setWidth] = createSignal(innerWidth)
  const measure = () => setWidth(innerWidth)
  addEventListener("resize", measure)
  onCleanup(() => removeEventListener("resize", measure))
  return width
}
