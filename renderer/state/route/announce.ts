// Tells the panels outside the router which conversation is on screen.

import { type Accessor, createEffect, createMemo, on, onCleanup, untrack } from "solid-js"
import type { ShownConversation } from "#renderer/platform/event/session.ts"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"

/** Announces every change, answers requests, and announces that nothing is shown when its owner ends. */
export function announceQuorvelBrowserSession(conversation: Accessor<ShownConversation>) {
  const shown = createMemo(conversation, undefined, { equals: (a, b) => JSON.stringify(a) === JSON.stringify(b) })
  const announce = (detail: ShownConversation) => sendEvent("quorvel:session-changed", detail)

  createEffect(on(shown, announce))
  listenTo("quorvel:session-scope-request", () => announce(untrack(shown)))
  onCleanup(() => announce({ id: undefined, directory: undefined }))
}
