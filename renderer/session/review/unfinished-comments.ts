// The comments that the user is writing. They are stored, so that they survive a restart, and are the same in all
// windows.

import { createMemo } from "solid-js"
import {
  createLineCommentState,
  type LineCommentState,
  NOTHING_WRITTEN,
  type SelectionStore,
  type Writing
} from "#renderer/content/comment/comment-state.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { type SessionLocation, useSessionState } from "#renderer/state/directory/session-cache.ts"

/** `view` is the tab of a file, or the name of a changed file in the review. */
export function createUnfinishedComments() {
  const session = useSessionState(createSessionComments)
  return {
    commentStateOf: (view: string, selection?: SelectionStore) => session().commentStateOf(view, selection),
    /** The views in which the user is writing a comment. An empty editor counts only while it has the focus. */
    commentedViews: () => session().commentedViews()
  }
}

function createSessionComments({ scope, directory, sessionID }: SessionLocation) {
  const [stored, update] = persisted<{ writings: Record<string, Writing | undefined> }>(
    Persist.shared(Persist.serverScoped(scope, directory, sessionID, "unfinished-comments")),
    { writings: {} }
  )
  const states = new Map<string, LineCommentState>()

  const createStore = (view: string) => ({
    writing: () => stored.writings[view],
    write: (change?: Partial<Writing>) =>
      update(({ writings }) => {
        writings[view] = change && { ...NOTHING_WRITTEN, ...writings[view], ...change }
      })
  })

  function commentStateOf(view: string, selection?: SelectionStore) {
    const state = states.get(view) ?? createLineCommentState(selection, createStore(view))
    states.set(view, state)
    return state
  }

  const isBeingWritten = (view: string) => Boolean(stored.writings[view]?.draft.trim() || states.get(view)?.focused())
  const commentedViews = createMemo(() => Object.keys(stored.writings).filter(isBeingWritten), [], {
    equals: sameItems
  })
  return { commentStateOf, commentedViews }
}
