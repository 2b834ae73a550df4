import { isComposing } from "#renderer/kit/keyboard.ts"
import type { Direction } from "#renderer/kit/panel/resize/drag.ts"

/** Returns −1 for the arrow to the left or up, 1 for the opposite one, and undefined for other keys. */
export const arrowSign = (key: string, direction: Direction) =>
  direction === "vertical" ? { ArrowUp: -1, ArrowDown: 1 }[key] : { ArrowLeft: -1, ArrowRight: 1 }[key]

interface Divider {
  direction: Direction
  value: number
  /** What an arrow adds. */
  step: number
  /** Where Home and End lead. */
  ends?: readonly [min: number, max: number]
}

/** Returns the value after a key on a divider, and undefined if the key doesn't move it. */
export function valueAfterKey(event: KeyboardEvent, { direction, value, step, ends }: Divider) {
  const arrow = arrowSign(event.key, direction)
  const next = arrow ? value + arrow * step : ends && { Home: ends[0], End: ends[1] }[event.key]
  if (next === undefined || isComposing(event)) return undefined
  event.preventDefault()
  return next
}
