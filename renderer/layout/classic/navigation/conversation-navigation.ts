import { useNavigate } from "@solidjs/router"
import { legacySessionHref } from "#renderer/state/route/address.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { DraftTab } from "#renderer/state/tabs/window-tab.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/** Returns functions that open a conversation, also if the list of documents is shown in its place. */
export function useConversationNavigation() {
  const navigate = useNavigate()
  const tabs = useTabs()
  const server = useServer()
  const workbench = useShellSidebar()

  async function showDraft(opening: Promise<DraftTab | undefined>) {
    workbench?.showConversation()
    const draft = await opening
    if (draft) workbench?.showConversation({ draftID: draft.draftID })
  }

  return {
    open({ directory, id }: { directory: string; id: string }) {
      workbench?.showConversation({ sessionID: id })
      navigate(legacySessionHref(directory, id))
    },
    openNew: (directory: string) => showDraft(tabs.openBlankDraft({ server: server.key(), directory })),
    /** Continues the latest draft of a directory, if there is one. */
    openDraft: (directory: string) => showDraft(tabs.continueDraft({ server: server.key(), directory }))
  }
}
