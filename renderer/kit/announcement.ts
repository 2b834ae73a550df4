// What screen readers say without a move of the focus. `ToastRegion` shows it to them.

import { createSignal } from "solid-js"

/** Long enough for a screen reader that is still speaking. Later, it would be read as a part of the page. */
const LIFETIME_MS = 10_000

const [announcement, setAnnouncement] = createSignal<{ text: string }>()
let removal: number | undefined

export { announcement }

/** Screen readers finish their sentence first. They say the same text again if it is announced again. */
export function announce(text: string) {
  setAnnouncement({ text })
  clearTimeout(removal)
  removal = window.setTimeout(() => setAnnouncement(undefined), LIFETIME_MS)
}
