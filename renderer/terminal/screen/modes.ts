// Tracks the modes that a program has set in the terminal, such as how it receives keys, pastes and the mouse.

import type { Terminal } from "@xterm/xterm"

export type Modes = ReturnType<typeof trackModes>

/** The program wants to be notified when the color scheme changes. */
export const COLOR_SCHEME_MODE = 2031
const CURSOR_VISIBLE = 25
/** Private modes that the widget doesn't report. 1006 and 1016 are mouse encodings. */
const UNREPORTED_MODES = [CURSOR_VISIBLE, 1006, 1016, COLOR_SCHEME_MODE]
const MOUSE_MODES = { none: undefined, x10: 9, vt200: 1000, drag: 1002, any: 1003 }

/** Must see everything that is written to the terminal. */
export function trackModes(terminal: Terminal) {
  const modeStates = new Map<number, boolean>()
  let margins: { top: number; bottom: number } | undefined

  /** Observes a sequence, and leaves it to the widget as well. */
  const observeSequence = (onParameters: (parameters: number[]) => void) => (parameters?: (number | number[])[]) => {
    onParameters(parameters?.flat() ?? [])
    return false
  }
  const setAll = (isSet: boolean) =>
    observeSequence((modes) =>
      modes.filter((mode) => UNREPORTED_MODES.includes(mode)).forEach((mode) => modeStates.set(mode, isSet))
    )
  const clearMargins = () => (margins = undefined)
  const setMargins = observeSequence(([first, last]) => {
    const top = first || 1
    const bottom = Math.min(last || terminal.rows, terminal.rows)
    if (bottom > top) margins = { top, bottom }
  })
  const reset = (modes: number[]) =>
    observeSequence(() => {
      for (const mode of modes) modeStates.delete(mode)
      clearMargins()
    })

  terminal.parser.registerCsiHandler({ prefix: "?", final: "h" }, setAll(true))
  terminal.parser.registerCsiHandler({ prefix: "?", final: "l" }, setAll(false))
  terminal.parser.registerCsiHandler({ final: "r" }, setMargins)
  terminal.parser.registerCsiHandler({ intermediates: "!", final: "p" }, reset([CURSOR_VISIBLE]))
  terminal.parser.registerEscHandler({ final: "c" }, reset(UNREPORTED_MODES))
  terminal.buffer.onBufferChange(clearMargins)
  terminal.onResize(clearMargins)

  return {
    isSet: (mode: number) => modeStates.get(mode) === true,
    /** Sets the modes that don't affect painting. */
    prefix() {
      const { modes } = terminal
      const set = [
        modes.applicationCursorKeysMode && 1,
        modes.reverseWraparoundMode && 45,
        modes.applicationKeypadMode && 66,
        modes.sendFocusMode && 1004,
        modes.bracketedPasteMode && 2004,
        MOUSE_MODES[modes.mouseTrackingMode]
      ].flatMap((mode) => (mode ? `\x1b[?${mode}h` : []))
      return [...set, ...[...modeStates].map(([mode, isSet]) => `\x1b[?${mode}${isSet ? "h" : "l"}`)].join("")
    },
    /** Sets the scrolling region, which moves the cursor. Positions count from `firstRow` afterwards. */
    region() {
      const { originMode } = terminal.modes
      const text = (margins ? `\x1b[${margins.top};${margins.bottom}r` : "") + (originMode ? "\x1b[?6h" : "")
      return { text, firstRow: originMode && margins ? margins.top - 1 : 0 }
    },
    /** Sets the modes that would change how text is painted. */
    suffix: () => (terminal.modes.insertMode ? "\x1b[4h" : "") + (terminal.modes.wraparoundMode ? "" : "\x1b[?7l")
  }
}
