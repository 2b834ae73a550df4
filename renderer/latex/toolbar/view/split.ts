// The ratio and direction of the split between source and PDF, shared by all LaTeX tabs and windows.

import { createSignal, onCleanup } from "solid-js"
import type { Direction } from "#renderer/kit/panel/resize/drag.ts"
import { readPreference, writePreference } from "#renderer/kit/preference.ts"

const RATIO_KEY = "quorvel.latex.split.ratio"
const LAYOUT_KEY = "quorvel.latex.split.layout"
const DEFAULT_RATIO = 0.5
const WRITE_DELAY_MS = 150

/** If undefined, the direction depends on the tab's width. */
export type SplitLayout = Direction | undefined

const isRatio = (value: number) => value >= 0.2 && value <= 0.8
const ratioOf = (text: string | null) => (isRatio(Number(text)) ? Number(text) : DEFAULT_RATIO)
const layoutOf = (text: string | null): SplitLayout => (text === "horizontal" || text === "vertical" ? text : undefined)

const [ratio, showRatio] = createSignal(ratioOf(readPreference(RATIO_KEY)))
const [layout, showLayout] = createSignal(layoutOf(readPreference(LAYOUT_KEY)))

// Listens even if no tab is open, so that the next one starts with the current value. A null key means "all cleared".
addEventListener("storage", ({ key, newValue }) => {
  if (key === null || key === RATIO_KEY) showRatio(ratioOf(newValue))
  if (key === null || key === LAYOUT_KEY) showLayout(layoutOf(newValue))
})

export function createLatexSplitPreference() {
  let writeTimer: number | undefined
  onCleanup(() => writeTimer && storeRatio())

  function storeRatio() {
    clearTimeout(writeTimer)
    writeTimer = undefined
    writePreference(RATIO_KEY, String(ratio()))
  }

  /** Debounced, so that dragging the divider writes the value once. */
  function setRatio(value: number) {
    if (!isRatio(value)) return
    showRatio(value)
    clearTimeout(writeTimer)
    writeTimer = setTimeout(storeRatio, WRITE_DELAY_MS)
  }

  function setLayout(value: SplitLayout) {
    showLayout(value)
    writePreference(LAYOUT_KEY, value ?? "")
  }

  return { ratio, layout, setRatio, setLayout }
}
