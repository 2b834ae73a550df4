// Notices when a menu, dialog or toast of the page would be hidden by a native view, which lies above all of the page.

const OVERLAYS = [
  ...["dialog", "alertdialog", "menu", "listbox", "tooltip"].map((role) => `[role="${role}"]`),
  ...["dialog-overlay", "drawer-overlay", "popover-content", "hover-card-content"].map(
    (name) => `[data-component="${name}"]`
  ),
  "[data-dialog-layer]",
  "[data-native-overlay]",
  '.toast-v2[data-visible="true"]:not([data-removed="true"])'
].join()

const ATTRIBUTES = ["hidden", "data-state", "style", "class", "role", "aria-modal", "data-visible", "data-removed"]

/** Tells the first answer at once, and then each change. Answers the function that stops it. */
export function observeNativeOverlays(update: (isCovered: boolean) => void) {
  let reported: boolean | undefined
  let frame: number | undefined

  function report(isCovered: boolean) {
    if (isCovered !== reported) update((reported = isCovered))
  }

  function schedule() {
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      report(isViewCovered())
    })
  }

  const observer = new MutationObserver(schedule)
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ATTRIBUTES })
  addEventListener("resize", schedule)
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

/** A streaming answer changes the page in every frame, so nothing is measured until both kinds of element exist. */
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
  if (overlay.ariaModal === "true") return true
  const box = overlay.getBoundingClientRect()
  return box.left < region.right && box.right > region.left && box.top < region.bottom && box.bottom > region.top
}
