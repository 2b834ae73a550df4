// The size of the title bar. The system draws its window buttons over the page, in a size that ignores the page's zoom.

import type { JSX } from "solid-js"
import type { OperatingSystem } from "#renderer/platform/os.ts"

export const legacyTitlebarHeight = 40
export const v2TitlebarHeight = 36
const macTrafficLightsBaseWidth = 76
const windowsControlsBaseWidth = 138
const minTitlebarZoom = 0.6

interface TitlebarFacts {
  /** The system whose buttons cover the page, or undefined if the window has a native frame. */
  buttons: OperatingSystem | undefined
  fullscreen: boolean
  zoom: number
  height: number
}

export function titlebarStyle({ buttons, fullscreen, zoom, height }: TitlebarFacts): JSX.CSSProperties {
  const style = { height: `${height}px` }
  if (buttons === "macos") {
    const inset = fullscreen ? 0 : macTrafficLightsBaseWidth / zoom
    return { ...style, "min-height": `${height / zoom}px`, "padding-left": `${inset}px` }
  }
  if (buttons !== "windows") return style

  const shrink = Math.min(Math.max(zoom, minTitlebarZoom), 1)
  return {
    ...style,
    "min-height": `${height / shrink}px`,
    width: `env(titlebar-area-width, calc(100vw - ${windowsControlsBaseWidth / zoom}px))`,
    "--titlebar-counter-zoom": 1 / shrink
  }
}
