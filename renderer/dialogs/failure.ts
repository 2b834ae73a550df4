import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { formatServerError } from "#renderer/sync/server/error.ts"

/** Returns a handler for `catch` that logs a failed request and tells the user. */
export function useRequestFailure() {
  const { t } = useLanguage()
  return (error: unknown) => {
    console.warn("A request failed", error)
    const description = removeBridgePrefix(formatServerError(error, t))
    showToast({ variant: "error", title: t("common.requestFailed"), description })
  }
}

/** Returns the main process's own message about a failed request. */
export const bridgeMessage = (error: unknown) =>
  removeBridgePrefix(error instanceof Error ? error.message : String(error))

/** Removes the words that the bridge puts before the main process's message. */
const removeBridgePrefix = (message: string) =>
  message.replace(/^Error invoking remote method '[^']*': (\w*Error: )?/, "")
