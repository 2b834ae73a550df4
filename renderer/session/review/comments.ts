// Comments on the lines of one file: each is stored with the session and offered to the next prompt in the same step.

import { batch, createEffect, createMemo, mergeProps, on } from "solid-js"
import { sameJSON } from "#common/json.ts"
import type { PromptContextItem } from "#renderer/prompt/state/items.ts"
import { isSelectionEqual, selectionFromLines } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { lastLineOf, type LineComment } from "#renderer/review/comment/annotations.ts"
import { createLineCommentControllerV2, type NewLineComment } from "#renderer/review/comment/comment-controller.tsx"
import type { LineCommentState } from "#renderer/review/comment/comment-state.ts"
import type { Quote } from "#renderer/review/comment/quote.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { findLines, type LineAnchor, type TextLines } from "#renderer/state/file/anchor.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { equalSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"

interface LineCommentsInput {
  path: string
  origin: "review" | "file"
  quote: (range: SelectedLineRange) => Quote
  /** The text that the view shows. */
  lines: () => TextLines
  /** Outlives the view, with what is half written. */
  note: LineCommentState
}

type Place = Pick<LineComment, "selection" | "isLost">

/** Answers the props that the viewer takes. */
export function useLineComments({ path, origin, quote, lines, note }: LineCommentsInput) {
  const [comments, { context }, file] = [useComments(), usePrompt(), useFile()]

  function addCommentToContext({ comment, selection: range, quote }: NewLineComment) {
    const { selection, preview, anchor } = quote
    batch(() => {
      const { id } = comments.add({ file: path, selection: range, anchor, comment })
      // It was written where it stands: there is nothing to scroll to.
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

  const isWatched = createMemo(() => comments.list(path).length > 0 || note.commenting() !== null)
  const text = createMemo(() => (isWatched() ? lines() : []))

  /** Where lines that were chosen earlier stand now. Undefined when the view shows only a part of the file, without them. */
  function locate(chosen: SelectedLineRange, anchor: LineAnchor | undefined): Place | undefined {
    // The old lines of a diff are another text.
    if (!anchor || (origin === "review" && [chosen.side, chosen.endSide].includes("deletions")))
      return { selection: chosen }
    const found = findLines(anchor, chosen, text())
    if (found) return { selection: { ...chosen, ...found } }
    const within = (line: number) => Math.max(1, Math.min(line, text().length))
    return isPartial(text())
      ? undefined
      : { selection: { ...chosen, start: within(chosen.start), end: within(chosen.end) }, isLost: true }
  }

  const shown = createMemo(
    () =>
      comments.list(path).flatMap(({ id, comment, selection, anchor }): LineComment[] => {
        // A plain file has no old lines to put a comment under.
        const isHidden = origin === "file" && lastLineOf(selection).side === "deletions"
        const place = isHidden ? undefined : locate(selection, anchor)
        return place ? [{ id, comment, ...place }] : []
      }),
    [],
    // The same list while the agent writes elsewhere in the file.
    { equals: sameJSON }
  )

  const viewer = createLineCommentControllerV2({
    note,
    comments: shown,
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
      const range = note.commenting()
      const place = range && locate(range, note.quote()?.anchor)
      if (place && !equalSelectedLines(place.selection, range)) note.moveDraft(place.selection)
    })
  )
  // A part of the changes may be all that is left of an older text.
  createEffect(
    on([text, shown], ([text]) => {
      if (!isPartial(text)) batch(() => context.items().forEach(tellLines))
    })
  )

  /** The prompt names the lines beside the comment. */
  function tellLines({ path: file, commentID, selection, anchor }: PromptContextItem) {
    if (file !== path || !commentID || !selection || !anchor) return
    const found = findLines(anchor, { start: selection.startLine, end: selection.endLine }, text())
    const now = found && selectionFromLines(found)
    if (now && !isSelectionEqual(selection, now)) context.updateComment(path, commentID, { selection: now })
  }

  const focused = createMemo(() => shown().find(({ id }) => id === comments.focus()?.id))
  createEffect(on(focused, (comment) => comment && note.openComment(comment.id, comment.selection)))
  const wantedLine = createMemo(on(focused, (comment) => comment && lastLineOf(comment.selection)))

  return mergeProps(viewer, {
    get wantedLine() {
      return wantedLine()
    },
    onLineReached: comments.clearFocus
  })
}

const isPartial = (text: TextLines) => text.includes(undefined)
