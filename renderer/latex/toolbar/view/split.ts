// The ratio and direction of the split between source and PDF, shared by all LaTeX tabs and windows.

import type { Direction } from "#renderer/kit/panel/resize/drag.ts"
import { createStoredSignal } from "#renderer/platform/storage/stored-signal.ts"

/** If undefined, the direction depends on the tab's width. */
export type SplitLayout = Direction | undefined

const [ratio, setRatio] = createStoredSignal("quorvel.latex.split.ratio", (value) =>
  typeof value === "number" && value >= 0.2 && value <= 0.8 ? value : 0.5
)
const [layout, setLayout] = createStoredSignal("quorvel.latex.split.layout", (value): SplitLayout =>
  value === "horizontal" || value === "vertical" ? value : undefined
)

export const latexSplit = { ratio, setRatio, layout, setLayout }
