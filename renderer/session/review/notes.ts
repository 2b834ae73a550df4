import type { Accessor } from "solid-js"
import {
  createLineCommentState,
  createWriting,
  type LineCommentState,
  type SelectionStore,
  type Writing
} from "#renderer/review/comment/comment-state.ts"

/**
 * Unfinished comments by session and view. Kept here because the page is unmounted when the user visits another
 * project.
 */
const writings = new Map<string, Writing>()

/** Keeps unfinished comments while other files are shown. `view` is the path of a diff, or the tab of a file. */
export function createNotes(sessionKey: Accessor<string>) {
  const notes = new Map<string, LineCommentState>()
  return function noteOf(view: string, selection?: SelectionStore) {
    const key = `${sessionKey()}\n${view}`
    const writing = writings.get(key) ?? createWriting()
    const note = notes.get(key) ?? createLineCommentState(selection, writing)
    writings.set(key, writing)
    notes.set(key, note)
    return note
  }
}
