import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { formatServerError } from "#renderer/sync/server/error.ts"

/** For `catch`: logs a failed request and tells the user of it. */
export function useRequestFailure() {
  const { t } = useLanguage()
  return (error: unknown) => {
    console.warn("A request failed", error)
    showToast({ variant: "error", title: t("common.requestFailed"), description: formatServerError(error, t) })
  }
}
