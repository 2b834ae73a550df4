import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"

/** Returns a function that awaits a connection, and then closes its dialog unless another has replaced it. */
export function useFinishConnection(isEdit = false) {
  const dialog = useDialog()
  const sync = useServerSync()
  const { t } = useLanguage()
  return async (provider: string, connection?: Promise<unknown>) => {
    const thisDialogID = dialog.active?.id
    const server = sync()
    await connection
    await server.refreshProviders().catch(logFailure("reload the providers"))
    if (dialog.active?.id === thisDialogID) dialog.close()
    if (isEdit) return void showToast({ variant: "success", title: t("provider.custom.edit.saved", { provider }) })
    showToast({
      variant: "success",
      icon: "circle-check",
      title: t("provider.connect.toast.connected.title", { provider }),
      description: t("provider.connect.toast.connected.description", { provider })
    })
  }
}
