// Texts in the making. The database is a little behind them; readers are not.

import { type Part, type ReasoningPart, type TextPart } from "#common/message.ts"

/** By the identifiers of their parts. */
const growing = new Map<string, TextPart | ReasoningPart>()

export const grow = (part: TextPart | ReasoningPart) => void growing.set(part.id, part)

/** To be called when a part has been stored. */
export const stored = (part: Part) => void growing.delete(part.id)

/**
 * Makes what was read of a part what it is. To be called before the reading: a text that grows meanwhile may be stored
 * by then, and is longer there.
 */
export const asTheyAre = () => {
  const texts = new Map(growing)
  return (part: Part): Part => {
    const ahead = texts.get(part.id)
    return ahead !== undefined && "text" in part && ahead.text.length > part.text.length ? ahead : part
  }
}
