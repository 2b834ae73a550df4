import { useNavigate } from "@solidjs/router"
import { legacyNewSessionHref, legacySessionHref } from "#renderer/state/route/address.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** Returns functions that open a conversation, also if the list of documents is shown in its place. */
export function useConversationNavigation() {
  const navigate = useNavigate()
  const workbench = useShellSidebar()
  return {
    open({ directory, id }: { directory: string; id: string }) {
      workbench?.showConversation({ sessionID: id })
      navigate(legacySessionHref(directory, id))
    },
    openNew(directory: string, search = "") {
      workbench?.showConversation({ directory })
      navigate(legacyNewSessionHref(directory) + search)
    }
  }
}
