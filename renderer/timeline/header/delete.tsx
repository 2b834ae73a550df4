// Asks for confirmation, and deletes a session with the sessions of its subagents.

import { useParams } from "@solidjs/router"
import { createSignal } from "solid-js"
import { DeleteSessionDialog } from "#renderer/dialogs/session/delete-dialog.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { useSessionArchive } from "#renderer/state/session/archive.ts"
import { notifySessionTabsRemoved } from "#renderer/state/tabs/removed.ts"
import { sessionFamily } from "#renderer/sync/directory/tree.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useSync } from "#renderer/sync/sync.ts"

export function DialogDeleteSession(props: { open: boolean; sessionID: string; name: string; onClose: () => void }) {
  const deleteSession = useDeleteSession()
  const sdk = useSDK()
  const [isBusy, setBusy] = createSignal(false)

  async function confirm() {
    const close = props.onClose
    setBusy(true)
    await deleteSession(props.sessionID).finally(() => setBusy(false))
    close()
  }

  return (
    <DeleteSessionDialog
      open={props.open}
      name={props.name}
      directory={sdk().directory}
      busy={isBusy()}
      onConfirm={() => void confirm()}
      onCancel={() => props.onClose()}
      // The dialog has disappeared with its page. Until the next frame, the new page still counts as covered.
      onFocusLost={() => setTimeout(() => requestAnimationFrame(reclaimFocus))}
    />
  )
}

/** By now, the user may have clicked another field. */
const reclaimFocus = () => document.activeElement === document.body && focusEditor(activeEditor())

function useDeleteSession() {
  const sdk = useSDK()
  const sync = useSync()
  const params = useParams<{ serverKey?: string }>()
  const { t } = useLanguage()
  const { neighbourOf, navigateAfterRemoval } = useSessionArchive()

  return async (sessionID: string) => {
    // Reads the stores before the request, because the server's events may remove the sessions before its response
    // arrives.
    const { api, directory } = sdk()
    const { session, data } = sync()
    const parentID = data.info[sessionID]?.parentID
    const neighbour = neighbourOf(sessionID)
    const server = decodeSegment(params.serverKey)
    const sessionIDs = sessionFamily(session.tree(), sessionID)
    try {
      await api.session.remove({ sessionID })
    } catch (error) {
      const description = formatServerError(error, t)
      return void showToast({ variant: "error", title: t("session.delete.failed.title"), description })
    }
    await navigateAfterRemoval(sessionID, parentID, neighbour)
    sessionIDs.forEach(session.evict)
    notifySessionTabsRemoved({ server, directory, sessionIDs })
  }
}
