// Sends the user's consent to the settings of a folder.

import { createMemo, createSignal } from "solid-js"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useSync } from "#renderer/sync/sync.ts"

export function createTrustAnswer() {
  const sync = useSync()
  const sdk = useSDK()
  const { t } = useLanguage()
  /** The folder that the server is reopening. The user may have switched to another one. */
  const [openingFolder, setOpeningFolder] = createSignal<ReturnType<typeof sync>>()
  const isSending = () => openingFolder() === sync()
  const isWorking = createMemo(() => {
    const { session_status, session_working } = sync().data
    return Object.keys(session_status).some((id) => session_working(id) && sync().session.get(id))
  })

  /** Whether answers or terminals are running. They are stopped, because the server has to reopen the folder. */
  async function hasRunningWork() {
    if (isWorking()) return true
    const terminals = await sdk().api.pty.list().catch(logFailure("list the terminals"))
    return Boolean(terminals?.data.some(({ status }) => status === "running"))
  }

  async function trustFolder() {
    const folder = sync()
    if (isSending()) return
    setOpeningFolder(() => folder)
    try {
      await folder.trustSettings()
    } catch (error) {
      console.warn("Could not agree to the folder's settings", error)
      showToast({ variant: "error", title: t("trust.failed"), description: formatServerError(error, t) })
    } finally {
      setOpeningFolder((latest) => (latest === folder ? undefined : latest))
    }
    // The clicked button has disappeared, so the focus returns to the editor.
    if (document.activeElement === document.body) focusEditor(activeEditor())
  }

  return { isSending, isWorking, hasRunningWork, trustFolder }
}
