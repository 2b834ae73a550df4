// Converts a comment on a file to a part of a message: text for the model, and metadata for the interface.

import { isRecord } from "#common/json.ts"
import { COMMENT_OPENING, FORMER_TEXT_OPENING } from "#common/phrases/comment-note.ts"
import type { FileSelection } from "#renderer/prompt/state/parts.ts"
import { isAnchor, type LineAnchor } from "#renderer/state/file/anchor.ts"

export interface SentComment {
  path: string
  selection?: FileSelection | undefined
  /** Used to find the lines again if the message is taken back. */
  anchor?: LineAnchor | undefined
  comment: string
  preview?: string | undefined
  origin?: "review" | "file" | undefined
}

const NOTE = new RegExp(
  `^${COMMENT_OPENING}(?:this file|line (\\d+)|lines (\\d+) through (\\d+)) of ([^\\r\\n]+?): (.+)$`,
  "s"
)

export const formatCommentNote = ({ path, selection, comment }: SentComment) =>
  `${COMMENT_OPENING}${describeRange(selection)} of ${path}: ${comment}`

/** Follows the note when the text has changed since: the agent must not confuse it with the current text. */
export const formatFormerText = (path: string, text: string) => `${FORMER_TEXT_OPENING}${path} as it was:\n\n${text}`

export function parseCommentNote(text: string): SentComment | undefined {
  const [, line, startLine = line, endLine = line, path, comment] = NOTE.exec(text) ?? []
  if (!path || !comment) return undefined
  return { path, comment, selection: parseSelection({ startLine, startChar: 0, endLine, endChar: 0 }) }
}

export function readCommentMetadata(metadata: unknown): SentComment | undefined {
  const record = isRecord(metadata) && metadata["kestruneComment"]
  if (!isRecord(record)) return undefined
  const { path, comment, anchor, preview, origin } = record
  if (typeof path !== "string" || typeof comment !== "string") return undefined
  return {
    path,
    comment,
    selection: parseSelection(record["selection"]),
    anchor: isAnchor(anchor) ? anchor : undefined,
    preview: typeof preview === "string" ? preview : undefined,
    origin: origin === "review" || origin === "file" ? origin : undefined
  }
}

function parseSelection(value: unknown): FileSelection | undefined {
  if (!isRecord(value)) return undefined
  const read = {
    startLine: Number(value["startLine"]),
    startChar: Number(value["startChar"]),
    endLine: Number(value["endLine"]),
    endChar: Number(value["endChar"])
  }
  return Object.values(read).every(Number.isFinite) ? read : undefined
}

function describeRange(selection: FileSelection | undefined) {
  if (!selection) return "this file"
  const { startLine, endLine } = selection
  if (startLine === endLine) return `line ${startLine}`
  return `lines ${Math.min(startLine, endLine)} through ${Math.max(startLine, endLine)}`
}
