import { createSignal, onCleanup } from "solid-js"

/** Returns false while the window is minimised or another tab covers the page. */
export function createPageVisibility() {
  const [isVisible, setVisible] = createSignal(!document.hidden)
  const follow = () => setVisible(!document.hidden)
  document.addEventListener("visibilitychange", follow)
  onCleanup(() => document.removeEventListener("visibilitychange", follow))
  return isVisible
}
