// Items that are stored with a prompt and sent with it: files, and comments on their lines.

import { checksum } from "#renderer/kit/checksum.ts"
import { getFilename } from "#renderer/kit/path.ts"
import type { FileSelection } from "#renderer/prompt/state/parts.ts"
import type { LineAnchor } from "#renderer/state/file/anchor.ts"

export interface ContextItemInput {
  type: "file"
  path: string
  selection?: FileSelection | undefined
  /** Used to find the selected lines when the prompt is sent, because the file may have changed by then. */
  anchor?: LineAnchor | undefined
  comment?: string | undefined
  /** The line comment that this item belongs to. */
  commentID?: string | undefined
  commentOrigin?: "review" | "file" | undefined
  preview?: string | undefined
}

export interface PromptContextItem extends ContextItemInput {
  key: string
}

export const isCommentItem = (item: ContextItemInput) => Boolean(item.comment?.trim())

/** Returns a name for a prompt without text: its first comment or, if there is none, the name of its first file. */
export const contextName = (items: readonly ContextItemInput[]) =>
  items.find(isCommentItem)?.comment?.trim() ?? getFilename(items[0]?.path ?? "")

/** Keys are stored with their items, so their format can't change. */
function contextItemKey({ path, selection, commentID, comment }: ContextItemInput) {
  const base = `file:${path}:${selection?.startLine}:${selection?.endLine}`
  const suffix = commentID || checksum(comment?.trim())?.slice(0, 8)
  return suffix ? `${base}:c=${suffix}` : base
}

/** Returns a plain copy with its key. */
export const keyedItem = (item: ContextItemInput): PromptContextItem => ({
  ...item,
  ...(item.selection && { selection: { ...item.selection } }),
  key: contextItemKey(item)
})
