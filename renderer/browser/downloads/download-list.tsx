import { For, Show } from "solid-js"
import type { ResearchDownloadItem } from "#common/bridge/browser.ts"
import { HOME_DOWNLOAD_FOLDER, WORKSPACE_DOWNLOAD_FOLDER } from "#common/product.ts"
import { useResearchPanel } from "#renderer/browser/browser-controller.ts"
import { FileActions } from "#renderer/browser/downloads/download-actions.tsx"
import { focusDownloadsButton } from "#renderer/browser/toolbar.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { formatSize } from "#renderer/kit/file-size.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./download-list.css"

const ICONS: Record<ResearchDownloadItem["state"], IconName> = {
  downloading: "download",
  completed: "circle-check",
  failed: "circle-alert"
}

export function BrowserDownloads(props: { projectDirectory: string }) {
  const { t } = useLanguage()
  const { state, update } = useResearchPanel()
  const items = () => state.page.downloads
  const folder = () => (props.projectDirectory ? WORKSPACE_DOWNLOAD_FOLDER : HOME_DOWNLOAD_FOLDER)

  function close() {
    update((draft) => (draft.showsDownloads = false))
    focusDownloadsButton()
  }

  return (
    <section data-component="research-downloads" aria-label={t("quorvel.browser.downloads.title")}>
      <header>
        <h2>{t("quorvel.browser.downloads.title")}</h2>
        <Show when={items().length > 0}>
          <span data-slot="count">{items().length}</span>
        </Show>
        <ToolButton icon="close" label={t("quorvel.browser.downloads.close")} onClick={close} />
      </header>
      <Show when={items().length > 0} fallback={<p>{t("quorvel.browser.downloads.empty", { folder: folder() })}</p>}>
        <ul>
          <For each={items()}>
            {(item) => (
              <li data-state={item.state}>
                <Icon name={ICONS[item.state]} />
                <span data-slot="name" title={item.filename}>
                  {item.filename}
                </span>
                <small>
                  <b>{t(`quorvel.browser.downloads.${item.state}`)}</b>
                  {` · ${item.error || formatSize(item.receivedBytes)}`}
                </small>
                <Show when={item.state === "completed"}>
                  <FileActions item={item} />
                </Show>
              </li>
            )}
          </For>
        </ul>
      </Show>
    </section>
  )
}
