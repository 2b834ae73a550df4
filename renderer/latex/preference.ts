// The editor's settings, shared by all tabs and windows.

import { createStoredSignal } from "#renderer/platform/storage/stored-signal.ts"

const FONT_SIZES = { min: 8, max: 48 }

/**
 * Whatever isn't exactly `false` reads as on, `undefined` included.
 */
const [wordWrap, setWordWrap] = createStoredSignal("quorvel.latex.word-wrap", (value) => value !== false)
const [autoCompile, setAutoCompile] = createStoredSignal("quorvel.latex.auto-compile", (value) => value !== false)
/**
 * Both limits are allowed: 8 and 48 are kept, while 7, 49 or the string "20" become 14. A number
 * out of range isn't moved to the nearest limit.
 */
const [fontSize, setFontSize] = createStoredSignal("quorvel.latex.font-size", (value) =>
  typeof value === "number" && value >= FONT_SIZES.min && value <= FONT_SIZES.max ? value : 14
)

export type LatexEditorPreference = ReturnType<typeof createLatexEditorPreference>

/**
 * Creates no state of its own: every call returns the same module-level signals.
 */
export function createLatexEditorPreference() {
  return { wordWrap, setWordWrap, fontSize, setFontSize, autoCompile, setAutoCompile }
}
