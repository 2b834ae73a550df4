// Comments on the lines of one file. Each one is stored with the session and attached to the next prompt.

import { batch, createEffect, createMemo, mergeProps, on } from "solid-js"
import { sameJSON } from "#common/json.ts"
import { lastLineOf, type LineComment } from "#renderer/content/comment/annotations.ts"
import { createLineCommentController, type NewLineComment } from "#renderer/content/comment/comment-controller.tsx"
import type { LineCommentState } from "#renderer/content/comment/comment-state.ts"
import type { Quote } from "#renderer/content/comment/quote.ts"
import type { PromptContextItem } from "#renderer/prompt/state/items.ts"
import { isSelectionEqual, selectionFromLines } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { findLines, type LineAnchor, type TextLines } from "#renderer/state/file/anchor.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { equalSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"

interface LineCommentsInput {
  path: string
  origin: "review" | "file"
  quote: (range: SelectedLineRange) => Quote
  /** The lines that the view shows. */
  lines: () => TextLines
  /** Keeps an unfinished comment when the view is unmounted. */
  state: LineCommentState
}

type CommentPlace = Pick<LineComment, "selection" | "isLost">

/** Returns the props for the file viewer. */
export function useLineComments({ path, origin, quote, lines, state }: LineCommentsInput) {
  const comments = useComments()
  const { context } = usePrompt()
  const file = useFile()

  function addCommentToContext({ comment, selection: range, quote }: NewLineComment) {
    const { selection, preview, anchor } = quote
    batch(() => {
      const { id } = comments.add({ file: path, selection: range, anchor, comment })
      // No need to scroll to a comment that was just written.
      comments.clearFocus()
      context.add({
        type: "file",
        path,
        selection: selection && selectionFromLines(selection),
        anchor,
        comment,
        commentID: id,
        commentOrigin: origin,
        preview
      })
    })
  }

  const hasComments = createMemo(() => comments.list(path).length > 0 || state.commenting() !== null)
  const text = createMemo(() => (hasComments() ? lines() : []))

  /**
   * Finds the current position of commented lines. Undefined if the view shows only a part of the file that lacks them.
   */
  function locateLines(chosenLines: SelectedLineRange, anchor: LineAnchor | undefined): CommentPlace | undefined {
    // Deleted lines of a diff belong to the old text, so they don't move.
    if (!anchor || (origin === "review" && [chosenLines.side, chosenLines.endSide].includes("deletions")))
      return { selection: chosenLines }
    const found = findLines(anchor, chosenLines, text())
    if (found) return { selection: { ...chosenLines, ...found } }
    const clampLine = (line: number) => Math.max(1, Math.min(line, text().length))
    return isPartial(text())
      ? undefined
      : {
          selection: { ...chosenLines, start: clampLine(chosenLines.start), end: clampLine(chosenLines.end) },
          isLost: true
        }
  }

  const shownComments = createMemo(
    () =>
      comments.list(path).flatMap(({ id, comment, selection, anchor }): LineComment[] => {
        // Comments on deleted lines can only be shown in a diff.
        const isHidden = origin === "file" && lastLineOf(selection).side === "deletions"
        const place = isHidden ? undefined : locateLines(selection, anchor)
        return place ? [{ id, comment, ...place }] : []
      }),
    [],
    // Keeps the same list while the agent edits other parts of the file.
    { equals: sameJSON }
  )

  const viewer = createLineCommentController({
    state,
    comments: shownComments,
    mention: (query) => file.searchFilesAndDirectories(query),
    quote,
    onSubmit: addCommentToContext,
    onUpdate({ id, comment }) {
      comments.update(path, id, comment)
      context.updateComment(path, id, { comment })
    },
    onDelete({ id }) {
      comments.remove(path, id)
      context.removeComment(path, id)
    }
  })

  createEffect(
    on(text, () => {
      const range = state.commenting()
      const place = range && locateLines(range, state.quote()?.anchor)
      if (place && !equalSelectedLines(place.selection, range)) state.moveDraft(place.selection)
    })
  )
  // Only with the whole text: a partial diff may still show an older version.
  createEffect(
    on([text, shownComments], ([text]) => {
      if (!isPartial(text)) batch(() => context.items().forEach(updatePromptLines))
    })
  )

  /** Updates the line numbers of the comment in the prompt. */
  function updatePromptLines({ path: file, commentID, selection, anchor }: PromptContextItem) {
    if (file !== path || !commentID || !selection || !anchor) return
    const found = findLines(anchor, { start: selection.startLine, end: selection.endLine }, text())
    const currentSelection = found && selectionFromLines(found)
    if (currentSelection && !isSelectionEqual(selection, currentSelection))
      context.updateComment(path, commentID, { selection: currentSelection })
  }

  const focusedComment = createMemo(() => shownComments().find(({ id }) => id === comments.focus()?.id))
  createEffect(on(focusedComment, (comment) => comment && state.openComment(comment.id, comment.selection)))
  const wantedLine = createMemo(on(focusedComment, (comment) => comment && lastLineOf(comment.selection)))

  return mergeProps(viewer, {
    get wantedLine() {
      return wantedLine()
    },
    onLineReached: comments.clearFocus
  })
}

const isPartial = (text: TextLines) => text.includes(undefined)
