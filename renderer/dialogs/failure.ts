import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { formatServerError } from "#renderer/sync/server/error.ts"

/** For `catch`: logs a failed request and tells the user of it. */
export function useRequestFailure() {
  const { t } = useLanguage()
  return (error: unknown) => {
    console.warn("A request failed", error)
    const description = withoutBridge(formatServerError(error, t))
    showToast({ variant: "error", title: t("common.requestFailed"), description })
  }
}

/** What the main process said of a failed request. */
export const bridgeMessage = (error: unknown) => withoutBridge(error instanceof Error ? error.message : String(error))

/** The bridge puts words of its own before the main process's message. */
const withoutBridge = (message: string) => message.replace(/^Error invoking remote method '[^']*': (\w*Error: )?/, "")
