/*
 * Steps a page's zoom factor when the user asks for it, and keeps it between ZOOM.min and
 * ZOOM.max. After the initial reset, changes pass through one function, which also tells the page
 * the new factor.
 */
import type { BrowserWindow } from "electron"
import { ZOOM } from "#common/bridge/bridge.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"

const PINCH_ZOOM_ENABLED_KEY = "pinchZoomEnabled"

export const isPinchZoomEnabled = (settings: Store) => settings.get(PINCH_ZOOM_ENABLED_KEY) === true

export function wireZoom(window: BrowserWindow, settings: Store) {
  const page = window.webContents
  page.setZoomFactor(1)
  page.on("zoom-changed", (event, direction) => {
    event.preventDefault()
    const step = direction === "in" ? ZOOM.step : -ZOOM.step
    // While the setting is off, the gesture resets the factor to 1.
    setZoomFactor(window, isPinchZoomEnabled(settings) ? page.getZoomFactor() + step : 1)
  })
}

export function setZoomFactor(window: BrowserWindow, wanted: number) {
  // NaN would pass through Math.min and Math.max unchanged.
  if (!Number.isFinite(wanted)) return
  // Rounded, because steps of 0.2 don't add up exactly.
  const factor = Math.round(Math.min(ZOOM.max, Math.max(ZOOM.min, wanted)) * 100) / 100
  window.webContents.setZoomFactor(factor)
  pushEvent(window, "onZoomFactorChanged", factor)
}

export function setPinchZoomEnabled(windows: BrowserWindow[], settings: Store, enabled: boolean) {
  settings.set(PINCH_ZOOM_ENABLED_KEY, enabled)
  for (const window of windows) {
    pushEvent(window, "onPinchZoomEnabledChanged", enabled)
    // Enabling keeps the current factor but sends it to the page again.
    setZoomFactor(window, enabled ? window.webContents.getZoomFactor() : 1)
  }
}
