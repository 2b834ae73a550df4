import { batch } from "solid-js"
import type { Part } from "#common/message.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { messageComments } from "#renderer/timeline/message/message-content.ts"

/** The ids of comments that have been sent once. Those that she has written since are left alone. */
const RETURNED = "returned:"

/** The comments of a message that was taken back stand in their files again, and go with the prompt that is in the editor. */
export function useReturnedComments() {
  const [{ context }, comments] = [usePrompt(), useComments()]

  /** In place of those of the message before. */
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
