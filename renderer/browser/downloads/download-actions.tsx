import { Show } from "solid-js"
import type { ResearchDownloadItem } from "#common/bridge/browser.ts"
import { useResearchPanel } from "#renderer/browser/browser-controller.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { fileManagerApp } from "#renderer/state/panel/file-manager.ts"

/** What can be done with a file that has arrived. */
export function FileActions(props: { item: ResearchDownloadItem }) {
  const [{ t }, { os }] = [useLanguage(), usePlatform()]
  const { bridge } = useResearchPanel()
  const open = () => bridge.openDownload(props.item.path).catch(tell)
  const reveal = () => bridge.showDownloadInFolder(props.item.path).catch(tell)

  function tell(error: unknown) {
    console.warn("Could not open a download", error)
    showToast({ variant: "error", title: t("quorvel.browser.downloads.notOpened"), description: props.item.filename })
  }

  return (
    <span data-slot="actions">
      {/* The desktop opens nothing else that comes from a stranger's page. */}
      <Show when={props.item.format === "pdf"}>
        <Button variant="ghost-accent" size="compact" onClick={() => void open()}>
          {t("quorvel.browser.downloads.open")}
        </Button>
      </Show>
      <Button variant="ghost" size="compact" onClick={() => void reveal()}>
        {t(fileManagerApp(os).actionLabel)}
      </Button>
    </span>
  )
}
