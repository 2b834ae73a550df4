// Defines the entries of the prompt history, and when one is added.

import { isRecord, optionalText } from "#common/json.ts"
import {
  type FileSelection,
  isImage,
  isPartEqual,
  isSelectionEqual,
  type Prompt,
  type PromptPart,
  promptText
} from "#renderer/prompt/state/parts.ts"
import { hasTexts, repairParts } from "#renderer/prompt/state/repair.ts"
import type { LineAnchor } from "#renderer/state/file/anchor.ts"
import { equalSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"

export interface PromptHistoryEntry {
  prompt: Prompt
  comments: readonly PromptHistoryComment[]
  /** The id of the conversation or draft in which it was typed. The entry is deleted with the conversation. */
  typedIn?: string | undefined
}

export interface PromptHistoryComment {
  id: string
  path: string
  selection: SelectedLineRange
  /** The lines that the agent gets instead of `selection`. Set for removed lines, which it can no longer read. */
  told?: { selection?: FileSelection | undefined } | undefined
  anchor?: LineAnchor | undefined
  comment: string
  time: number
  origin?: "review" | "file" | undefined
  preview?: string | undefined
}

const MAX_HISTORY = 100

/** Returns the same list if the entry is blank or repeats the newest one. */
export function prependHistoryEntry(
  entries: readonly PromptHistoryEntry[],
  entry: PromptHistoryEntry,
  max = MAX_HISTORY
) {
  if (isBlankEntry(entry) || (entries[0] && isPromptEqual(entries[0], entry))) return entries
  return [cloneHistoryEntry(entry), ...entries].slice(0, max)
}

export const isBlankEntry = ({ prompt, comments }: PromptHistoryEntry) =>
  !promptText(prompt).trim() && !prompt.some(isImage) && !comments.some(({ comment }) => comment.trim())

/** Returns a plain copy, without store proxies. */
export const cloneHistoryEntry = (entry: PromptHistoryEntry): PromptHistoryEntry => JSON.parse(JSON.stringify(entry))

/** Entries of earlier versions contain only the parts. Returns undefined if the value is no entry. */
export function normalizePromptHistoryEntry(stored: unknown): PromptHistoryEntry | undefined {
  const { prompt, comments, typedIn } = isRecord(stored) ? stored : { prompt: stored, comments: [] }
  if (!Array.isArray(prompt)) return undefined
  return {
    prompt: repairParts(prompt),
    comments: Array.isArray(comments) ? comments.filter(isComment) : [],
    typedIn: optionalText(typedIn)
  }
}

const isComment = (value: unknown): value is PromptHistoryComment =>
  isRecord(value) && isRecord(value["selection"]) && hasTexts(value, ["id", "path", "comment"])

export const isPromptEqual = (a: PromptHistoryEntry, b: PromptHistoryEntry) =>
  areListsEqual(a.prompt, b.prompt, isSamePart) && areListsEqual(a.comments, b.comments, isCommentEqual)

const isSamePart = (a: PromptPart, b: PromptPart) =>
  a.type === "file" && b.type === "file"
    ? a.path === b.path && a.url === b.url && isSelectionEqual(a.selection, b.selection)
    : isPartEqual(a, b)

const isCommentEqual = (a: PromptHistoryComment, b: PromptHistoryComment) =>
  (["path", "comment", "origin", "preview"] as const).every((name) => a[name] === b[name]) &&
  equalSelectedLines(a.selection, b.selection)

const areListsEqual = <Item>(a: readonly Item[], b: readonly Item[], isEqual: (a: Item, b: Item) => boolean) =>
  a.length === b.length && a.every((item, index) => b[index] !== undefined && isEqual(item, b[index]))
