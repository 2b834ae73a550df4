// Closes the documents home when the user selects a conversation in the sidebar.

import { createComputed, createMemo, createSignal, on } from "solid-js"
import type { ShellSidebar } from "#renderer/state/shell-sidebar.ts"
import type { Panel } from "#renderer/workbench/shell/modules.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import type { ShellStore } from "#renderer/workbench/shell/state/shell-state.ts"

type ConversationTarget = Parameters<ShellSidebar["showConversation"]>[0]

/** `hasContent` returns whether a panel still has content to show. */
export function createConversationNavigation({ state, setState }: ShellStore, hasContent: (panel: Panel) => boolean) {
  const [pending, setPending] = createSignal<ConversationTarget>()
  const cancel = () => void setPending(undefined)

  function show(target?: ConversationTarget) {
    const { panel, beneathDocuments: previousPanel } = state
    if (panel === "documents")
      setState({
        panel: previousPanel && hasContent(previousPanel) ? previousPanel : null,
        panelDetail: null,
        dockCollapsed: false
      })
    setPending(target)
  }

  const hasArrived = createMemo(() => {
    const target = pending()
    if (!target) return false
    if ("sessionID" in target) return target.sessionID === state.conversationID
    return target.draftID === state.conversationDraftID
  })
  // The conversation may have been left with the documents home open, so it is closed again on arrival.
  createComputed(on(hasArrived, (arrived) => arrived && show()))

  const account = createMemo(() => accountKey(state))
  createComputed(on(account, cancel))

  return { show, cancel }
}
