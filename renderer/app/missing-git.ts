import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"

const DOWNLOADS = "https://git-scm.com/downloads"
/** The invisible word joiner keeps the address on one line. */
const ADDRESS = "git-\u2060scm.com/downloads"

/** Tells the user once that nothing can be undone without git, and where to get it. */
export function noticeMissingGit() {
  const { claimGitNotice, openExternal } = usePlatform()
  const { t } = useLanguage()
  const show = () =>
    showToast({
      icon: "circle-alert",
      persistent: true,
      title: t("app.git.missing"),
      description: t("app.git.missing.description", { address: ADDRESS }),
      actions: [{ label: t("app.git.download"), onClick: () => openExternal(DOWNLOADS) }]
    })
  void claimGitNotice?.().then((isDue) => isDue && show(), logFailure("look for git"))
}
