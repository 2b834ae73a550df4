import { For, Show } from "solid-js"
import type { ResearchDownloadItem } from "#common/bridge/browser.ts"
import { HOME_DOWNLOAD_FOLDER, WORKSPACE_DOWNLOAD_FOLDER } from "#common/product.ts"
import { type ResearchPanelInput, useResearchPanel } from "#renderer/browser/browser-controller.ts"
import { focusDownloadsButton } from "#renderer/browser/toolbar.tsx"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { formatSize } from "#renderer/kit/file-size.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { fileManagerApp } from "#renderer/state/panel/file-manager.ts"
import "./downloads.css"

const ICONS: Record<ResearchDownloadItem["state"], IconName> = {
  downloading: "download",
  completed: "circle-check",
  failed: "circle-alert"
}

export function BrowserDownloads(props: Pick<ResearchPanelInput, "projectDirectory" | "computer">) {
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
      <Show
        when={props.computer}
        fallback={
          <Show when={items().length === 0}>
            <p>{t("quorvel.browser.downloads.empty", { folder: folder() })}</p>
          </Show>
        }
      >
        {(computer) => <p>{t("quorvel.browser.downloads.elsewhere", { computer: computer(), folder: folder() })}</p>}
      </Show>
      <Show when={items().length > 0}>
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

/** Announces a file that was just saved, below the page. */
export function DownloadNotice(props: { item: ResearchDownloadItem }) {
  const { t } = useLanguage()
  const { downloadNotice } = useResearchPanel()

  function dismiss() {
    downloadNotice.dismiss()
    focusDownloadsButton()
  }

  return (
    <div data-slot="notice" role="status">
      <Icon name="circle-check" />
      <span data-slot="name" title={props.item.filename}>
        {props.item.filename}
      </span>
      <small>{`${formatSize(props.item.receivedBytes)} · ${t("quorvel.browser.downloadSaved")}`}</small>
      <FileActions item={props.item} />
      <IconButton
        icon="close"
        size="small"
        variant="ghost-muted"
        aria-label={t("quorvel.browser.downloadSaved.dismiss")}
        onClick={dismiss}
      />
    </div>
  )
}

/** The actions for a completed download. */
function FileActions(props: { item: ResearchDownloadItem }) {
  const { t } = useLanguage()
  const { os } = usePlatform()
  const { bridge } = useResearchPanel()
  const open = () => bridge.openDownload(props.item.path).catch(reportFailure)
  const reveal = () => bridge.showDownloadInFolder(props.item.path).catch(reportFailure)

  function reportFailure(error: unknown) {
    console.warn("Could not open a download", error)
    showToast({ variant: "error", title: t("quorvel.browser.downloads.notOpened"), description: props.item.filename })
  }

  return (
    <span data-slot="actions">
      {/* The main process opens only PDFs: any other file from the web could be harmful. */}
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
