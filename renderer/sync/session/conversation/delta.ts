import type { Part } from "#common/message.ts"

/** Older servers send no `offset`. */
interface Delta {
  readonly delta: string
  readonly offset?: number | undefined
}

/** The text after a delta, without what it already has. Nothing when a piece before the delta is missing. */
export function appendDelta(text: string, { delta, offset = text.length }: Delta) {
  return offset > text.length ? undefined : text + delta.slice(text.length - offset)
}

/** Whether a part's text can still grow. An ended one was trimmed, so late deltas no longer fit it. */
export const isOpenText = (part: Part): part is Extract<Part, { text: string }> =>
  "text" in part && part.time?.end === undefined
