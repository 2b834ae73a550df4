import type { Accessor } from "solid-js"
import {
  createLineCommentState,
  createWriting,
  type LineCommentState,
  type SelectionStore,
  type Writing
} from "#renderer/review/comment/comment-state.ts"

/** By session and view. They outlive the page, which goes with a visit to another project or to the start page. */
const writings = new Map<string, Writing>()

/** A comment that is half written waits while she looks elsewhere. A diff goes by its path, a file by its tab. */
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
