import { onCleanup } from "solid-js"

/** Refreshes data that the user may have changed in another window or program. */
export function onWindowReturn(refresh: () => unknown) {
  addEventListener("focus", refresh)
  onCleanup(() => removeEventListener("focus", refresh))
}
