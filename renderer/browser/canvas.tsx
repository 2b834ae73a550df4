// The research browser beside the conversation: the controls around the region over which the desktop lays its tabs.

import { For, Match, Show, Switch } from "solid-js"
import { Portal } from "solid-js/web"
import { RESEARCH_SITES } from "#common/research-sites.ts"
import {
  type ResearchPanelInput,
  ResearchPanelProvider,
  useResearchPanel
} from "#renderer/browser/browser-controller.ts"
import { BrowserDownloads } from "#renderer/browser/downloads/download-list.tsx"
import { DownloadNotice } from "#renderer/browser/downloads/notice.tsx"
import { PageProblem } from "#renderer/browser/problem.tsx"
import { BrowserTabs } from "#renderer/browser/tabs.tsx"
import { BrowserToolbar } from "#renderer/browser/toolbar.tsx"
import { LibraryEmpty } from "#renderer/documents/library/notices.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./canvas.css"

type CanvasProps = ResearchPanelInput & { toolbar: HTMLElement | undefined }

/** Its controls go into `toolbar`. */
export const BrowserCanvas = (props: CanvasProps) => (
  <ResearchPanelProvider {...props}>
    <Canvas {...props} />
  </ResearchPanelProvider>
)

function Canvas(props: CanvasProps) {
  const { state, arrivals } = useResearchPanel()
  return (
    <div data-component="research-browser">
      <Show when={props.toolbar} keyed>
        {(mount) => (
          <Portal mount={mount}>
            <BrowserToolbar />
          </Portal>
        )}
      </Show>
      <BrowserTabs />
      <Show when={state.showsDownloads}>
        <BrowserDownloads projectDirectory={props.projectDirectory} />
      </Show>
      <PageProblem />
      <Viewport />
      <footer>
        <PaperSources />
        <Show when={arrivals.item()} keyed fallback={<PageStatus />}>
          {(item) => <DownloadNotice item={item} />}
        </Show>
      </footer>
    </div>
  )
}

/** What it holds is seen only before the tabs come, or when they can't. */
function Viewport() {
  const { t } = useLanguage()
  const { state, attach, show } = useResearchPanel()
  const takesLong = createDelayedPending(() => !state.isPlaced && !state.isUnavailable)
  return (
    <div ref={attach} data-slot="viewport" data-native-viewport="">
      <Switch>
        <Match when={state.isUnavailable}>
          <LibraryEmpty
            icon="circle-alert"
            action={
              <Button size="small" onClick={() => void show(state.address, true)}>
                {t("common.retry")}
              </Button>
            }
          >
            {t("quorvel.browser.unavailable")}
          </LibraryEmpty>
        </Match>
        <Match when={takesLong()}>
          <LoadingStatusV2>{t("quorvel.browser.loading")}</LoadingStatusV2>
        </Match>
      </Switch>
    </div>
  )
}

const SOURCES = ["arxiv", "cnki", "wanfang", "cqvip"] as const

function PaperSources() {
  const { t } = useLanguage()
  const { open } = useResearchPanel()
  return (
    <div data-slot="sources" role="group" aria-label={t("quorvel.browser.sources")}>
      <For each={SOURCES}>
        {(source) => (
          <Button
            variant="ghost"
            size="compact"
            // The page's own tooltip would lie over the tab.
            title={t(`quorvel.browser.source.${source}.hint`)}
            onClick={() => open(RESEARCH_SITES[source].home)}
          >
            {t(`quorvel.browser.source.${source}`)}
          </Button>
        )}
      </For>
    </div>
  )
}

function PageStatus() {
  const { t } = useLanguage()
  const { state } = useResearchPanel()
  function text() {
    const { failed, loading, title, url } = state.page
    if (failed || state.isUnavailable) return t("quorvel.browser.failed")
    return loading ? t("quorvel.browser.loading") : title || url
  }
  return <span data-slot="status">{text()}</span>
}
