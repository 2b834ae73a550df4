import type { ResearchDownloadItem } from "#common/bridge/browser.ts"
import { useResearchPanel } from "#renderer/browser/browser-controller.ts"
import { FileActions } from "#renderer/browser/downloads/download-actions.tsx"
import { focusDownloadsButton } from "#renderer/browser/toolbar.tsx"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { formatSize } from "#renderer/kit/file-size.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Tells of a file that has just been saved, below the page. */
export function DownloadNotice(props: { item: ResearchDownloadItem }) {
  const { t } = useLanguage()
  const { arrivals } = useResearchPanel()

  function dismiss() {
    arrivals.dismiss()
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
