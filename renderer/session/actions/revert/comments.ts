import { batch } from "solid-js"
import type { Part } from "#common/message.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { messageComments } from "#renderer/timeline/message/message-content.ts"

/** The id prefix of restored comments, which distinguishes them from comments written since. */
const RETURNED = "returned:"

/** Restores the comments of a reverted message, both in their files and in the prompt. */
export function useReturnedComments() {
  const [{ context }, comments] = [usePrompt(), useComments()]

  /** Replaces the comments that were restored before. */
  return (parts: readonly Part[]) =>
    batch(() => {
      for (const { path, commentID = "" } of context.items()) {
        if (!commentID.startsWith(RETURNED)) continue
        context.removeComment(path, commentID)
        comments.remove(path, commentID)
      }
      for (const { path, selection, anchor, comment, preview, origin } of messageComments(parts)) {
        const commentID = RETURNED + crypto.randomUUID()
        context.add({ type: "file", path, selection, anchor, comment, commentID, commentOrigin: origin, preview })
        if (selection)
          comments.add({
            id: commentID,
            file: path,
            selection: { start: selection.startLine, end: selection.endLine },
            anchor,
            comment
          })
      }
      comments.clearFocus()
    })
}
