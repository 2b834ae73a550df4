import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { pathFromServer, sharesFiles } from "#renderer/sync/server/path.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Returns a function that opens a file or folder of the server outside of the window, or undefined if that is impossible.
 */
export function useOpenPath() {
  const server = useServerSDK()
  const { openPath } = usePlatform()
  const { t } = useLanguage()
  // A path of another computer would name a different file here, or none.
  if (!openPath || !sharesFiles(server().server)) return undefined

  return (path: string) =>
    void openPath(pathFromServer(server().server, path) ?? path).catch((error: unknown) => {
      console.warn(`Could not open ${path}`, error)
      showToast({ variant: "error", title: t("session.page.openFailed"), description: path })
    })
}
