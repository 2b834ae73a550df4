import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Returns a function that opens a file or folder of the server outside of the window, or undefined if that is impossible.
 */
export function useOpenPath() {
  const server = useServerSDK()
  const { openPath } = usePlatform()
  const { t } = useLanguage()
  // A path from another server would name a different file on this computer, or none.
  if (!openPath || !ServerConnection.builtin(server().server)) return undefined

  return (path: string) =>
    void openPath(path).catch((error: unknown) => {
      console.warn(`Could not open ${path}`, error)
      showToast({ variant: "error", title: t("session.page.openFailed"), description: path })
    })
}
