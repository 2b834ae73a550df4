// Moves through sent prompts with the arrow keys.

import { cloneHistoryEntry, type PromptHistoryEntry } from "#renderer/prompt/history/entries.ts"

type Direction = "up" | "down"

/** The entry that an editor shows, and the text that was there before. */
export interface Browsing {
  index: number
  saved: PromptHistoryEntry
}

export interface HistoryStep {
  /** Undefined once the user is back at the original text. */
  browsing: Browsing | undefined
  entry: PromptHistoryEntry
  cursor: "start" | "end"
}

/** In other positions, the arrow keys move the caret. */
export function canNavigateHistoryAtCursor(direction: Direction, text: string, cursor: number, isBrowsing = false) {
  if (isBrowsing) return cursor <= 0 || cursor >= text.length
  return direction === "up" ? text === "" : cursor >= text.length
}

/** Returns undefined if there is no further entry in that direction. */
export function navigatePromptHistory(input: {
  direction: Direction
  entries: readonly PromptHistoryEntry[]
  browsing: Browsing | undefined
  current: PromptHistoryEntry
}): HistoryStep | undefined {
  const { direction, entries, browsing, current } = input
  const index = (browsing?.index ?? -1) + (direction === "up" ? 1 : -1)
  const entry = entries[index]
  const cursor = direction === "up" ? "start" : "end"
  if (entry) return { browsing: { index, saved: browsing?.saved ?? cloneHistoryEntry(current) }, entry, cursor }
  return browsing && direction === "down" ? { browsing: undefined, entry: browsing.saved, cursor } : undefined
}
