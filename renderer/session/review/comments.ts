// Comments on the lines of one file: each is stored with the session and offered to the next prompt in the same step.

import { batch, createEffect, createMemo, mergeProps, on } from "solid-js"
import { selectionFromLines } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { lastLineOf, type LineComment } from "#renderer/review/comment/annotations.ts"
import { createLineCommentControllerV2 } from "#renderer/review/comment/controller.tsx"
import type { Quote } from "#renderer/review/comment/quote.ts"
import type { LineCommentState } from "#renderer/review/comment/state.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useFile } from "#renderer/state/file/file.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

interface LineCommentsInput {
  path: string
  origin: "review" | "file"
  quote: (range: SelectedLineRange) => Quote
  /** Outlives the view, with what is half written. */
  note: LineCommentState
}

/** Answers the props that the viewer takes. */
export function useLineComments({ path, origin, quote, note }: LineCommentsInput) {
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
