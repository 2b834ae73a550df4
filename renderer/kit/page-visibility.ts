import { createSignal, onCleanup } from "solid-js"

/** Returns false while the window is minimised or another tab covers the page. */
export function createPageVisibility() {
  const [isVisible, setVisible] = createSignal(!document.hidden)
  const updateVisibility = () => setVisible(!document.hidden)
  document.addEventListener("visibilitychange", updateVisibility)
  onCleanup(() => document.removeEventListener("visibilitychange", updateVisibility))
  return isVisible
}
