import { createSignal, onCleanup } from "solid-js"

/** False while the window is hidden or another tab covers it. */
export function createPageVisibility() {
  const [isVisible, setVisible] = createSignal(!document.hidden)
  const follow = () => setVisible(!document.hidden)
  document.addEventListener("visibilitychange", follow)
  onCleanup(() => document.removeEventListener("visibilitychange", follow))
  return isVisible
}
