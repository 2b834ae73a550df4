// Stepping through sent prompts with the arrow keys.

import { cloneHistoryEntry, type PromptHistoryEntry } from "#renderer/prompt/history/entries.ts"

type Direction = "up" | "down"

/** Which entry an editor shows, and what it held before. */
export interface Browsing {
  index: number
  saved: PromptHistoryEntry
}

export interface HistoryStep {
  /** Nothing once the user is back at her own prompt. */
  browsing: Browsing | undefined
  entry: PromptHistoryEntry
  cursor: "start" | "end"
}

/** Anywhere else the arrow key moves the caret. */
export function canNavigateHistoryAtCursor(direction: Direction, text: string, cursor: number, isBrowsing = false) {
  if (isBrowsing) return cursor <= 0 || cursor >= text.length
  return direction === "up" ? text === "" : cursor >= text.length
}

/** Nothing where there is no further entry in that direction. */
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
