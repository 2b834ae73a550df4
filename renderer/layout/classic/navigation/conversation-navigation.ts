import { useNavigate } from "@solidjs/router"
import { legacySessionHref } from "#renderer/state/route/address.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/** Returns functions that open a conversation, also if the list of documents is shown in its place. */
export function useConversationNavigation() {
  const navigate = useNavigate()
  const tabs = useTabs()
  const server = useServer()
  const workbench = useShellSidebar()
  return {
    open({ directory, id }: { directory: string; id: string }) {
      workbench?.showConversation({ sessionID: id })
      navigate(legacySessionHref(directory, id))
    },
    async openNew(directory: string) {
      workbench?.showConversation()
      const draft = await tabs.continueDraft({ server: server.key(), directory })
      if (draft) workbench?.showConversation({ draftID: draft.draftID })
    }
  }
}
