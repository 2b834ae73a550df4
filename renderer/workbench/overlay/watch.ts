// Detects when a native view would hide a menu, dialog or toast. Native views are above everything in the page.

export const OVERLAYS = [
  ...["dialog", "alertdialog", "menu", "listbox", "tooltip"].map((role) => `[role="${role}"]`),
  ...["dialog-overlay", "drawer-overlay", "popover-content", "hover-card-content"].map(
    (name) => `[data-component="${name}"]`
  ),
  "[data-dialog-layer]",
  "[data-native-overlay]",
  '.toast-v2[data-visible="true"]:not([data-removed="true"])'
].join()

const ATTRIBUTES = ["hidden", "data-state", "style", "class", "role", "aria-modal", "data-visible", "data-removed"]

/** These appear by themselves, even while the user is typing elsewhere. */
const PASSIVE_OVERLAYS = '[role="tooltip"], .toast-v2'
/** The part of the pile that is visible behind the front toast, and the distance to the view. */
const TOAST_MARGIN_PX = 28

/** Reports the current state at once, and then each change. Returns a function that stops it. */
export function observeNativeOverlays(update: (isCovered: boolean) => void) {
  let reported: boolean | undefined
  let frame: number | undefined

  function report(isCovered: boolean) {
    if (isCovered !== reported) update((reported = isCovered))
  }

  function schedule() {
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      makeRoomForToasts()
      report(isViewCovered())
    })
  }

  const observer = new MutationObserver(schedule)
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ATTRIBUTES })
  addEventListener("resize", schedule)
  makeRoomForToasts()
  report(isViewCovered())

  return () => {
    observer.disconnect()
    removeEventListener("resize", schedule)
    if (frame !== undefined) cancelAnimationFrame(frame)
    report(false)
  }
}

/** The elements over which the main process lays its views. */
export const nativeViewports = () => [...document.querySelectorAll<HTMLElement>("[data-native-viewport]")]

export const hasArea = (box: DOMRect) => box.width > 0 && box.height > 0

/** Shortens the views if a toast has no room beside them. A toast can stay for minutes, and the view remains usable. */
function makeRoomForToasts() {
  const toast = document.querySelector<HTMLElement>('.toast-v2[data-front="true"]:not([data-removed="true"])')
  for (const viewport of nativeViewports()) {
    const margin = Number.parseFloat(viewport.style.marginBlockEnd) || 0
    const wanted = toast ? coveredHeight(toast, viewport, margin) : 0
    if (Math.abs(wanted - margin) >= 1) viewport.style.marginBlockEnd = `${wanted}px`
  }
}

function coveredHeight(toast: HTMLElement, viewport: HTMLElement, margin: number) {
  // The toast may still be moving, so its final position is calculated from the pile.
  const pile = toast.parentElement!.getBoundingClientRect()
  const { left, right, bottom } = viewport.getBoundingClientRect()
  const isBeside = pile.right <= left || pile.left >= right
  return isBeside ? 0 : Math.max(0, bottom + margin - (pile.bottom - toast.offsetHeight - TOAST_MARGIN_PX))
}

/** Measures only if there are both views and overlays: a streaming answer changes the page in every frame. */
function isViewCovered() {
  const viewports = nativeViewports()
  if (viewports.length === 0) return false
  const overlays = [...document.querySelectorAll<HTMLElement>(OVERLAYS)].filter(isOpen)
  if (overlays.length === 0) return false
  const regions = viewports.map((viewport) => viewport.getBoundingClientRect()).filter(hasArea)
  return regions.some((region) => overlays.some((overlay) => covers(overlay, region)))
}

const isOpen = (overlay: HTMLElement) => !overlay.hidden && overlay.dataset["state"] !== "closed"

function covers(overlay: HTMLElement, region: DOMRect) {
  if (!overlay.checkVisibility({ visibilityProperty: true })) return false
  // The user may be typing in the view, and hiding it would take the keyboard focus away.
  if (overlay.matches(PASSIVE_OVERLAYS) && !document.hasFocus()) return false
  if (overlay.ariaModal === "true") return true
  const box = overlay.getBoundingClientRect()
  return box.left < region.right && box.right > region.left && box.top < region.bottom && box.bottom > region.top
}
