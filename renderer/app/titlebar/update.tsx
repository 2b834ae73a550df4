import { createSignal, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"

/** Visible after an update was downloaded. The main process installs it when the application quits. */
export function TitlebarUpdateButton() {
  const { updater } = usePlatform()
  const { t } = useLanguage()
  const [installing, setInstalling] = createSignal(false)

  async function install() {
    setInstalling(true)
    await updater?.install().catch((error: unknown) => {
      console.error("Could not install the update", error)
      showToast({ variant: "error", title: t("desktop.updater.error.install-failed") })
    })
    setInstalling(false)
  }

  return (
    <Show when={updater?.state().status === "ready" || installing()}>
      <Button
        variant="contrast"
        size="compact"
        data-testid="desktop-update-ready"
        title={t("quorvel.update.nextLaunch")}
        disabled={installing()}
        onClick={install}
      >
        {t("quorvel.update.install")}
      </Button>
    </Show>
  )
}
