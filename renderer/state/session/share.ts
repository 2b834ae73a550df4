// Publishes sessions under a public link, with the share service in the server's settings.

import { isRecord } from "#common/json.ts"
import { writeClipboard } from "#renderer/kit/clipboard.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** The actions never reject. They show the result as a toast. */
export function useSessionSharing() {
  const sdk = useSDK()
  const sync = useSync()
  const { t } = useLanguage()
  const linkOf = (sessionID: string) => sync().session.get(sessionID)?.share?.url

  /** A shared session can be withdrawn even after the service was removed from the settings. */
  function isOffered(sessionID: string | undefined) {
    const { share, enterprise } = sync().data.config
    const hasService = isRecord(enterprise) && Boolean(enterprise["url"])
    // "disabled" wins even over an existing link. Otherwise a configured service is enough, and
    // without one the session must already have a link.
    return share !== "disabled" && (hasService || Boolean(sessionID && linkOf(sessionID)))
  }

  function showResult(action: "share" | "unshare", outcome: "success" | "failed") {
    // `as const` keeps the literal type, so that the compiler can check the composed keys against
    // the known texts.
    const key = `toast.session.${action}.${outcome}` as const
    const variant = outcome === "success" ? "success" : "error"
    showToast({ variant, title: t(`${key}.title`), description: t(`${key}.description`) })
  }

  async function publish(sessionID: string) {
    const { data } = await sdk().client.session.share({ sessionID })
    return data.share?.url
  }

  async function share(sessionID: string) {
    const existing = linkOf(sessionID)
    // An existing link is reused without a request. A rejected request is logged and becomes
    // undefined, so it ends in the same toast as a response without a link.
    const link = existing ?? (await publish(sessionID).catch(logSharingFailure))
    if (!link) return showResult("share", "failed")
    // The session is already public here, so a refused clipboard is reported as a failed copy and
    // not as failed sharing.
    if (!(await writeClipboard(link)))
      return void showToast({ variant: "error", title: t("toast.session.share.copyFailed.title") })
    // A first share announces the sharing, a repeated one only the copied link.
    if (!existing) return showResult("share", "success")
    const description = t("toast.session.share.success.description")
    showToast({ variant: "success", title: t("session.share.copy.copied"), description })
  }

  async function unshare(sessionID: string) {
    // Gives true or, after a rejection, the undefined of `logSharingFailure`, so `await` doesn't
    // throw for a failed request.
    const isDone = await sdk()
      .client.session.unshare({ sessionID })
      .then(() => true, logSharingFailure)
    showResult("unshare", isDone ? "success" : "failed")
  }

  return { isOffered, linkOf, share, unshare }
}

const logSharingFailure = (error: unknown) => void console.warn("Sharing failed", error)
