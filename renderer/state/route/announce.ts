// Tells panels outside of the router which conversation is open.

import { type Accessor, createEffect, createMemo, on, onCleanup, untrack } from "solid-js"
import type { ShownConversation } from "#renderer/platform/event/session.ts"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"
import { useFolderElsewhere } from "#renderer/state/folder-elsewhere.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

/**
 * Sends an event for each change and on request. When the owner is disposed, announces that no conversation is open.
 */
export function announceQuorvelBrowserSession(conversation: Accessor<Pick<ShownConversation, "id" | "draftID">>) {
  const sdk = useSDK()
  const elsewhere = useFolderElsewhere()
  const shownConversation = createMemo(
    () => ({ ...conversation(), directory: sdk().directory, serverURL: sdk().url, elsewhere: elsewhere() }),
    undefined,
    { equals: (a, b) => JSON.stringify(a) === JSON.stringify(b) }
  )
  const announce = (detail: ShownConversation) => sendEvent("quorvel:session-changed", detail)

  createEffect(on(shownConversation, announce))
  listenTo("quorvel:session-scope-request", () => announce(untrack(shownConversation)))
  onCleanup(() => announce({ id: undefined, directory: undefined }))
}
