// Leaves the list of documents for a conversation that was chosen in it.

import { createComputed, createMemo, createSignal, on } from "solid-js"
import { accountKey } from "../state/account.ts"
import type { ShellStore } from "../state/state.ts"

type ConversationTarget = { sessionID: string } | { draftID: string }

export function createConversationNavigation({ state, setState }: ShellStore) {
  const [pending, setPending] = createSignal<ConversationTarget>()
  const cancel = () => void setPending(undefined)

  function show(target?: ConversationTarget) {
    if (state.panel === "documents") setState({ panel: null, panelDetail: null, dockCollapsed: false })
    setPending(target)
  }

  const hasArrived = createMemo(() => {
    const target = pending()
    if (!target) return false
    return "sessionID" in target
      ? target.sessionID === state.conversationID
      : target.draftID === state.conversationDraftID
  })
  // The conversation may come back with the list open, as she had left it.
  createComputed(on(hasArrived, (arrived) => arrived && show()))

  const account = createMemo(() => accountKey(state))
  createComputed(on(account, cancel))

  return { show, cancel }
}
