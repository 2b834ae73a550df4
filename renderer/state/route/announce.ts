// Tells the panels outside the router which conversation is on screen.

import { type Accessor, createEffect, createMemo, on, onCleanup, untrack } from "solid-js"

export const SESSION_CHANGED_EVENT = "quorvel:session-changed"
export const SESSION_SCOPE_REQUEST_EVENT = "quorvel:session-scope-request"

export interface ShownConversation {
  /** Nothing for a draft. */
  id: string | undefined
  directory: string | undefined
  draftID?: string | undefined
  serverURL?: string | undefined
}

/** Announces every change, answers requests, and announces that nothing is shown when its owner ends. */
export function announceQuorvelBrowserSession(conversation: Accessor<ShownConversation>, target: EventTarget = window) {
  const shown = createMemo(conversation, undefined, { equals: (a, b) => JSON.stringify(a) === JSON.stringify(b) })
  const announce = (detail: ShownConversation) =>
    untrack(() => target.dispatchEvent(new CustomEvent(SESSION_CHANGED_EVENT, { detail })))
  const answer = () => announce(untrack(shown))

  createEffect(on(shown, announce))
  target.addEventListener(SESSION_SCOPE_REQUEST_EVENT, answer)
  onCleanup(() => {
    target.removeEventListener(SESSION_SCOPE_REQUEST_EVENT, answer)
    announce({ id: undefined, directory: undefined })
  })
}
