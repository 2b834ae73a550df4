// Public links of sessions.

import { writeClipboard } from "#renderer/kit/clipboard.ts"
import { createSimpleContext } from "#renderer/kit/context.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSync } from "#renderer/sync/sync.ts"

/** The agent server hosts no public pages, so sharing is offered only under a service that does. */
interface ShareService {
  /** Answers the link. */
  publish(sessionID: string): Promise<string | undefined>
  withdraw(sessionID: string): Promise<void>
}

export const { provider: ShareServiceProvider, useOptional: useShareService } = createSimpleContext({
  name: "ShareService",
  init: (props: ShareService): ShareService => props
})

/** The actions never reject: a toast tells how they ended. */
export function useSessionSharing() {
  const [service, sync, { t }] = [useShareService(), useSync(), useLanguage()]
  const linkOf = (sessionID: string) => sync().session.get(sessionID)?.share?.url

  function tell(action: "share" | "unshare", outcome: "success" | "failed") {
    const key = `toast.session.${action}.${outcome}` as const
    const variant = outcome === "success" ? "success" : "error"
    showToast({ variant, title: t(`${key}.title`), description: t(`${key}.description`) })
  }

  async function share(sessionID: string) {
    const existing = linkOf(sessionID)
    const link = existing ?? (await service?.publish(sessionID).catch(warn))
    if (!link) return tell("share", "failed")
    if (!(await writeClipboard(link)))
      return void showToast({ variant: "error", title: t("toast.session.share.copyFailed.title") })
    if (!existing) return tell("share", "success")
    const description = t("toast.session.share.success.description")
    showToast({ variant: "success", title: t("session.share.copy.copied"), description })
  }

  async function unshare(sessionID: string) {
    const isDone = await service?.withdraw(sessionID).then(() => true, warn)
    tell("unshare", isDone ? "success" : "failed")
  }

  return { enabled: () => service !== undefined && sync().data.config.share !== "disabled", linkOf, share, unshare }
}

const warn = (error: unknown) => void console.warn("Sharing failed", error)
