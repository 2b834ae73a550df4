// Zooms the window by keys and by pinching on a trackpad. The main process applies the factor, which isn't stored.

import { createSignal, untrack } from "solid-js"
import { type DesktopApi, ZOOM } from "#common/bridge/bridge.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { isMac } from "#renderer/platform/os.ts"

/** Every `threshold` pixels of wheel delta change the zoom by one `step`. */
const PINCH = { threshold: 20, step: 0.1, endDelayMs: 160 }
/** Indexed by `deltaMode`: pixels, lines, pages. */
const PIXELS_PER_DELTA = [1, 16, 400]

/** Listens to the page until `signal` aborts. */
export function createZoom(api: DesktopApi, signal: AbortSignal) {
  const [factor, setFactor] = createSignal(1)
  // Set before `factor`, so that quick presses add up.
  let requestedFactor = 1
  let pendingRequests = 0
  let gesture: { active: boolean; startZoom: number; totalDelta: number; timeout?: number } | undefined

  async function zoomTo(wanted: number) {
    const next = Math.min(ZOOM.max, Math.max(ZOOM.min, Math.round(wanted * 100) / 100))
    if (next === requestedFactor) return
    requestedFactor = next
    pendingRequests++
    try {
      await api.setZoomFactor(next)
      setFactor(next)
    } catch (error) {
      console.warn("Could not zoom", error)
      requestedFactor = untrack(factor)
    } finally {
      pendingRequests--
    }
  }

  function onFactorReported(value: number) {
    setFactor(value)
    if (pendingRequests === 0) requestedFactor = value
  }

  const steps = {
    "view.resetZoom": () => zoomTo(1),
    "view.zoomIn": () => zoomTo(requestedFactor + ZOOM.step),
    "view.zoomOut": () => zoomTo(requestedFactor - ZOOM.step)
  }
  const keys: Record<string, keyof typeof steps> = {
    "0": "view.resetZoom",
    "=": "view.zoomIn",
    "+": "view.zoomIn",
    "-": "view.zoomOut"
  }

  function zoomByKey(event: KeyboardEvent) {
    const step = keys[event.key]
    if (!step || !(isMac() ? event.metaKey : event.ctrlKey) || event.altKey || isComposing(event)) return
    event.preventDefault()
    void steps[step]()
  }

  function updateWheelPinch(event: WheelEvent) {
    // Browsers report a pinch as a wheel event with Ctrl held. A viewer with a zoom of its own has already handled it.
    if (!event.ctrlKey || event.defaultPrevented) return
    event.preventDefault()
    gesture ??= { active: false, startZoom: requestedFactor, totalDelta: 0 }
    clearTimeout(gesture.timeout)
    gesture.timeout = window.setTimeout(() => (gesture = undefined), PINCH.endDelayMs)
    // One notch of a mouse wheel counts a hundred pixels or more, which would zoom too far.
    const delta = event.deltaY * (PIXELS_PER_DELTA[event.deltaMode] ?? 1)
    gesture.totalDelta += Math.max(-PINCH.threshold, Math.min(PINCH.threshold, delta))
    if (gesture.active) void zoomTo(gesture.startZoom - (gesture.totalDelta / PINCH.threshold) * PINCH.step)
    else if (Math.abs(gesture.totalDelta) >= PINCH.threshold)
      Object.assign(gesture, { active: true, startZoom: requestedFactor, totalDelta: 0 })
  }

  /** Listens only while enabled: a listener that may cancel wheel events delays all scrolling. */
  function setPinchEnabled(enabled: boolean) {
    if (enabled) window.addEventListener("wheel", updateWheelPinch, { passive: false, signal })
    else window.removeEventListener("wheel", updateWheelPinch)
  }

  window.addEventListener("keydown", zoomByKey, { signal })
  signal.addEventListener("abort", api.onZoomFactorChanged(onFactorReported))
  signal.addEventListener("abort", api.onPinchZoomEnabledChanged(setPinchEnabled))
  Promise.all([api.getZoomFactor().then(onFactorReported), api.getPinchZoomEnabled().then(setPinchEnabled)]).catch(
    logFailure("read the zoom settings")
  )

  return { factor, steps, setPinchEnabled }
}
