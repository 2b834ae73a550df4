// Comments on the lines of one file: each is stored with the session and offered to the next prompt in the same step.

import { batch, createEffect, createMemo, mergeProps, on } from "solid-js"
import { isSelectionEqual, selectionFromLines } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { lastLineOf, type LineComment } from "#renderer/review/comment/annotations.ts"
import { createLineCommentControllerV2 } from "#renderer/review/comment/controller.tsx"
import type { Quote } from "#renderer/review/comment/quote.ts"
import type { LineCommentState } from "#renderer/review/comment/state.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { followLines } from "#renderer/state/file/follow.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

interface LineCommentsInput {
  path: string
  origin: "review" | "file"
  quote: (range: SelectedLineRange) => Quote
  /** All lines of the file as it is now, once they are known. */
  lines: () => readonly string[] | undefined
  /** Outlives the view, with what is half written. */
  note: LineCommentState
}

/** Answers the props that the viewer takes. */
export function useLineComments({ path, origin, quote, lines, note }: LineCommentsInput) {
  const [comments, { context }, file] = [useComments(), usePrompt(), useFile()]

  function addCommentToContext({ comment, selection: range }: Omit<LineComment, "id">) {
    const { selection, preview } = quote(range)
    batch(() => {
      const { id } = comments.add({ file: path, selection: range, comment })
      // It was written where it stands: there is nothing to scroll to.
      comments.clearFocus()
      context.add({
        type: "file",
        path,
        selection: selection && selectionFromLines(selection),
        comment,
        commentID: id,
        commentOrigin: origin,
        preview
      })
    })
  }

  // A plain file has no old lines to put a comment under.
  const shown = createMemo(() =>
    comments.list(path).filter(({ selection }) => origin === "review" || lastLineOf(selection).side !== "deletions")
  )

  const viewer = createLineCommentControllerV2({
    note,
    comments: shown,
    mention: (query) => file.searchFilesAndDirectories(query),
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

  const isWatched = () => shown().length > 0 || note.commenting() !== null
  const text = createMemo<readonly string[] | undefined>((known) => (isWatched() ? (lines() ?? known) : undefined))
  createEffect(
    on([text, shown], ([text]) => {
      if (!text) return
      batch(() => {
        comments.follow(path, text)
        for (const { id, selection } of shown()) tellLines(id, quote(selection).selection)
      })
    })
  )
  createEffect(
    on(text, (now, before) => {
      const range = note.commenting()
      if (range && now && before) note.moveDraft(followLines(range, before, now))
    })
  )

  function tellLines(id: string, lines: Quote["selection"]) {
    const [item, selection] = [
      context.items().find(({ commentID }) => commentID === id),
      lines && selectionFromLines(lines)
    ]
    if (item && !isSelectionEqual(item.selection, selection)) context.updateComment(path, id, { selection })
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
