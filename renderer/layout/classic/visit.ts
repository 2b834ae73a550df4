import { useNavigate } from "@solidjs/router"
import { legacyNewSessionHref, legacySessionHref } from "#renderer/state/route/address.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** Leads to a conversation, and out of the list of documents in front of it. */
export function useVisit() {
  const [navigate, workbench] = [useNavigate(), useShellSidebar()]
  return {
    session({ directory, id }: { directory: string; id: string }) {
      workbench?.showConversation({ sessionID: id })
      navigate(legacySessionHref(directory, id))
    },
    newSession(directory: string, search = "") {
      workbench?.showConversation({ directory })
      navigate(legacyNewSessionHref(directory) + search)
    }
  }
}
