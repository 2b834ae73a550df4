import type { Part } from "#common/records/message.ts"

/** Older servers don't send an `offset`. */
interface Delta {
  readonly delta: string
  readonly offset?: number | undefined
}

/** Adds the new part of a delta to the text. Returns undefined if text before the delta is missing. */
export function appendDelta(text: string, { delta, offset = text.length }: Delta) {
  return offset > text.length ? undefined : text + delta.slice(text.length - offset)
}

/** Returns whether the text can still grow. A completed text was trimmed, so late deltas no longer fit. */
export const isOpenText = (part: Part): part is Extract<Part, { text: string }> =>
  "text" in part && part.time?.end === undefined
