// Represents a cell's colors and flags as numbers, and builds the control sequence that changes one style to another.

import type { IBufferCell } from "@xterm/xterm"

/** A color is -1 for the default, an index of the palette, or `DIRECT` plus its red, green and blue. */
export interface Style {
  readonly foreground: number
  readonly background: number
  /** One bit for each entry of `FLAGS`. */
  readonly flags: number
}

export const PLAIN: Style = { foreground: -1, background: -1, flags: 0 }

const DIRECT = 1 << 24

const FLAGS: readonly { isSet: (cell: IBufferCell) => number; on: number; off: number; showsOnBlank?: true }[] = [
  { isSet: (cell) => cell.isInverse(), on: 7, off: 27, showsOnBlank: true },
  { isSet: (cell) => cell.isBold(), on: 1, off: 22 },
  { isSet: (cell) => cell.isUnderline(), on: 4, off: 24, showsOnBlank: true },
  { isSet: (cell) => cell.isBlink(), on: 5, off: 25 },
  { isSet: (cell) => cell.isInvisible(), on: 8, off: 28 },
  { isSet: (cell) => cell.isItalic(), on: 3, off: 23 },
  { isSet: (cell) => cell.isDim(), on: 2, off: 22 },
  { isSet: (cell) => cell.isStrikethrough(), on: 9, off: 29, showsOnBlank: true },
  { isSet: (cell) => cell.isOverline(), on: 53, off: 55, showsOnBlank: true }
]
const SHOWN_ON_BLANK = FLAGS.reduce((mask, flag, bit) => (flag.showsOnBlank ? mask | (1 << bit) : mask), 0)

export function styleOf(cell: IBufferCell): Style {
  if (cell.isAttributeDefault()) return PLAIN
  return {
    foreground: cell.isFgDefault() ? -1 : cell.getFgColor() + (cell.isFgRGB() ? DIRECT : 0),
    background: cell.isBgDefault() ? -1 : cell.getBgColor() + (cell.isBgRGB() ? DIRECT : 0),
    flags: FLAGS.reduce((flags, { isSet }, bit) => (isSet(cell) ? flags | (1 << bit) : flags), 0)
  }
}

export const showsOnBlank = (style: Style) => style.background !== -1 || (style.flags & SHOWN_ON_BLANK) !== 0

export const isSameStyle = (one: Style, other: Style) =>
  one.foreground === other.foreground && one.background === other.background && one.flags === other.flags

export function changeStyle(from: Style, to: Style) {
  if (isSameStyle(from, to)) return ""
  if (isSameStyle(to, PLAIN)) return "\x1b[0m"
  const off = new Set(flagsIn(from.flags & ~to.flags).map((flag) => flag.off))
  // The same code switches off both bold and dim, so the remaining one is set again.
  const reenabled = flagsIn(from.flags & to.flags).filter((flag) => off.has(flag.off))
  const parameters = [
    ...off,
    ...[...flagsIn(to.flags & ~from.flags), ...reenabled].map((flag) => flag.on),
    ...(from.foreground === to.foreground ? [] : colorCodes(to.foreground, 30)),
    ...(from.background === to.background ? [] : colorCodes(to.background, 40))
  ]
  return `\x1b[${parameters.join(";")}m`
}

const flagsIn = (mask: number) => FLAGS.filter((_, bit) => mask & (1 << bit))

/** Offsets from the code of a layer's first color. After `extended`, the color itself follows in one of two forms. */
const OFFSETS = { extended: 8, default: 9, bright: 60 }
const FORMS = { rgb: 2, index: 5 }

/** The palette begins with eight normal colors and their bright versions. */
function colorCodes(value: number, layer: 30 | 40) {
  if (value >= DIRECT)
    return [layer + OFFSETS.extended, FORMS.rgb, (value >> 16) & 255, (value >> 8) & 255, value & 255]
  if (value >= 16) return [layer + OFFSETS.extended, FORMS.index, value]
  if (value >= 8) return [layer + OFFSETS.bright + value - 8]
  return [layer + (value < 0 ? OFFSETS.default : value)]
}
