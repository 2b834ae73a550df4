// How source and PDF share the tab. One choice holds for every LaTeX tab and window.

import { createSignal, onCleanup } from "solid-js"
import type { Direction } from "#renderer/kit/panel/resize/drag.ts"
import { readPreference, writePreference } from "#renderer/kit/panel/sidebar/preference.ts"

const RATIO_KEY = "quorvel.latex.split.ratio"
const LAYOUT_KEY = "quorvel.latex.split.layout"
const DEFAULT_RATIO = 0.5
const WRITE_DELAY_MS = 150

/** Without one, the width of the tab decides. */
export type SplitLayout = Direction | undefined

const isRatio = (value: number) => value >= 0.2 && value <= 0.8
const ratioOf = (text: string | null) => (isRatio(Number(text)) ? Number(text) : DEFAULT_RATIO)
const layoutOf = (text: string | null): SplitLayout => (text === "horizontal" || text === "vertical" ? text : undefined)

const [ratio, showRatio] = createSignal(ratioOf(readPreference(RATIO_KEY)))
const [layout, showLayout] = createSignal(layoutOf(readPreference(LAYOUT_KEY)))

// Also while no tab is open, or the next one would start from an old value. No key means that all was cleared.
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

  /** A drag of the divider is stored once, when it rests. */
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
