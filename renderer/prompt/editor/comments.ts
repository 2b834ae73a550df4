// Connects the comments of a prompt with the line comments that the review and the file views show.

import { batch } from "solid-js"
import { snapshot } from "#renderer/kit/state.ts"
import type { PromptInputControls } from "#renderer/prompt/composer/controls.ts"
import type { PromptHistoryComment } from "#renderer/prompt/history/entries.ts"
import type { PromptContextItem } from "#renderer/prompt/state/items.ts"
import { selectionFromLines } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useFile } from "#renderer/state/file/file.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** A view that was just opened needs a few frames before it can show the focused comment. */
const FOCUS_REPEATS = 6

export function usePromptComments(session: () => PromptInputControls["session"]) {
  const prompt = usePrompt()
  const comments = useComments()
  const files = useFile()
  const layout = useLayout()
  const sync = useSync()

  // Items without comment text or without lines give undefined, which `?? []` drops from the list.
  const capture = () => prompt.context.items().flatMap((item) => historyComment(item) ?? [])

  function historyComment(item: PromptContextItem): PromptHistoryComment | undefined {
    const { path, anchor, commentID, commentOrigin: origin, preview } = item
    const comment = item.comment?.trim()
    // The stored comment is preferred for its selection because that can name a side of the diff.
    // The item's own selection only gives the first and last line here.
    const stored = comments.list(path).find(({ id }) => id === commentID)
    const lines: SelectedLineRange | undefined =
      stored?.selection ?? (item.selection && { start: item.selection.startLine, end: item.selection.endLine })
    if (!comment || !lines) return undefined
    const time = stored?.time ?? Date.now()
    const isOnOldLines = lines.side === "deletions" || lines.endSide === "deletions"
    // A comment on deleted lines keeps the selection that the prompt item had, because its line
    // numbers belong to the old file. The wrapping object lets `restore` tell an item that had no
    // selection from a comment that needs none kept.
    const told = isOnOldLines && { told: { selection: item.selection && { ...item.selection } } }
    return { id: commentID ?? item.key, path, selection: { ...lines }, ...told, anchor, comment, time, origin, preview }
  }

  // Both stores get the same ID for a comment, which is how `remove`, `open` and `isActive` find
  // it later. An item that had no comment ID was captured under its key, and has that as its
  // comment ID from here on.
  function restore(historyComments: readonly PromptHistoryComment[]) {
    comments.replace(
      historyComments.map(({ id, path, selection, anchor, comment, time }) => ({
        id,
        file: path,
        selection: { ...selection },
        anchor,
        comment,
        time
      }))
    )
    prompt.context.replaceComments(
      historyComments.map(({ id, path, selection, told, anchor, comment, origin, preview }) => ({
        type: "file",
        path,
        selection: told ? told.selection : selectionFromLines(selection),
        anchor,
        comment,
        commentID: id,
        commentOrigin: origin,
        preview
      }))
    )
  }

  function remove({ key, path, commentID }: PromptContextItem) {
    // The batch keeps readers from seeing the comment in one store but no longer in the other.
    batch(() => {
      prompt.context.remove(key)
      if (commentID) comments.remove(path, commentID)
    })
  }

  /** Removes the line comments when their prompt is sent. Returns a function that restores them. */
  function take() {
    const capturedComments = comments.capture()
    // The copies must be made before the next line empties the list.
    const takenComments = capturedComments.all().map(snapshot)
    capturedComments.replace([])
    return () =>
      batch(() => {
        for (const record of takenComments) capturedComments.add(record)
        capturedComments.setFocus(null)
      })
  }

  /** Shows the comment in the place where it was written. */
  async function open({ path, commentID, commentOrigin }: PromptContextItem) {
    if (!commentID) return
    const { id, tabs, reviewPanel } = session()
    const isChanged = id !== undefined && sync().data.session_diff[id]?.some((diff) => diff.file === path)
    // The recorded origin decides first. Without one, a file in the session's diff opens in the
    // review and any other file in its own tab. A draft has no session ID, so it has no changed
    // files.
    const inReview = commentOrigin === "review" || (commentOrigin !== "file" && isChanged)
    const tab = inReview ? "review" : files.tab(path)
    comments.setActive({ file: path, id: commentID })
    if (!reviewPanel.opened()) reviewPanel.open()
    layout.fileTree.setTab(inReview ? "changes" : "all")
    if (!inReview) tabs.open(tab)
    tabs.setActive(tab)
    // The file's content has to be there before a line in it can be focused.
    if (!inReview) await files.load(path)

    // Makes up to seven attempts, for rounds 0 to 6. Each sets the focus and looks again a frame
    // later. If the focus is no longer on this comment, it was cleared or moved to another
    // comment, and setting it again would disturb that.
    for (let round = 0; round <= FOCUS_REPEATS; round++) {
      await nextFrame()
      comments.setFocus({ file: path, id: commentID })
      await nextFrame()
      if (comments.focus()?.id !== commentID) return
    }
  }

  /** Only the comment that was opened last is active. */
  const isActive = ({ commentID }: PromptContextItem) => commentID !== undefined && comments.active()?.id === commentID

  return { capture, restore, remove, take, open, isActive }
}

/**
 * The promise passes its resolve function to requestAnimationFrame as the callback.
 */
const nextFrame = () => new Promise(requestAnimationFrame)
