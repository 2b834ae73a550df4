// The window's frame and background, which follow the page's theme.

import { type BrowserWindow, type BrowserWindowConstructorOptions, nativeTheme } from "electron"
import type { TitlebarTheme } from "#common/bridge/bridge.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"

const BACKGROUND_KEY = "backgroundColor"

export function frameOptions(settings: Store): BrowserWindowConstructorOptions {
  const color = settings.get(BACKGROUND_KEY)
  const tone = nativeTheme.shouldUseDarkColors ? "dark" : "light"
  return {
    backgroundColor: typeof color === "string" ? color : "#ffffff",
    ...(process.platform === "darwin" && { titleBarStyle: "hidden", trafficLightPosition: { x: 14, y: 14 } }),
    ...(process.platform === "win32" && { titleBarStyle: "hidden", frame: false, titleBarOverlay: overlay(tone) })
  }
}

/** Only Electron can hide the title bar. With an installed Chromium, every window has the system's title bar. */
export const isFrameless = () => process.platform !== "linux" && "electron" in process.versions

/** Stores the colour too, so that an app with a dark theme doesn't flash white at its next start. */
export function setBackgroundColor(window: BrowserWindow, settings: Store, color: string) {
  window.setBackgroundColor(color)
  settings.set(BACKGROUND_KEY, color)
}

export function setTitlebar(window: BrowserWindow, { mode, scheme }: TitlebarTheme) {
  nativeTheme.themeSource = scheme ?? "system"
  if (process.platform === "win32") window.setTitleBarOverlay(overlay(mode))
}

const overlay = (tone: TitlebarTheme["mode"]) => ({
  color: "#00000000",
  symbolColor: tone === "dark" ? "#ffffff" : "#000000",
  height: 36
})
