// The research browser beside the conversation: controls around the region over which the main process lays its tabs.

import { For, Match, Show, Switch } from "solid-js"
import { Portal } from "solid-js/web"
import { RESEARCH_SITES } from "#common/research-sites.ts"
import {
  type Problem,
  type ResearchPanelInput,
  ResearchPanelProvider,
  useResearchPanel
} from "#renderer/browser/browser-controller.ts"
import { BrowserDownloads, DownloadNotice } from "#renderer/browser/downloads.tsx"
import { BrowserTabs } from "#renderer/browser/tabs.tsx"
import { BrowserToolbar } from "#renderer/browser/toolbar.tsx"
import { LibraryEmpty } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./canvas.css"

type CanvasProps = ResearchPanelInput & { toolbar: HTMLElement | undefined }

/** The toolbar is rendered into the element `toolbar`. */
export const BrowserCanvas = (props: CanvasProps) => (
  <ResearchPanelProvider {...props}>
    <Canvas {...props} />
  </ResearchPanelProvider>
)

function Canvas(props: CanvasProps) {
  const { state, downloadNotice } = useResearchPanel()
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
        <BrowserDownloads projectDirectory={props.projectDirectory} computer={props.computer} />
      </Show>
      <PageProblem />
      <Viewport />
      <footer>
        <PaperSources />
        <Show when={downloadNotice.item()} keyed fallback={<PageStatus />}>
          {(item) => <DownloadNotice item={item} />}
        </Show>
      </footer>
    </div>
  )
}

/** The content is only visible before the tabs are placed, or if that fails: the tabs cover it. */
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
          <LoadingStatus>{t("quorvel.browser.loading")}</LoadingStatus>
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
            // A native tooltip, because the browser tab would cover one drawn by the page.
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

const TONES: Record<Problem, "danger" | "warning"> = {
  offline: "danger",
  refused: "danger",
  blank: "warning",
  verification: "warning"
}

function PageProblem() {
  const { t } = useLanguage()
  const { problem, navigate, reconnect, state } = useResearchPanel()
  return (
    <Show when={problem()} keyed>
      {(problem) => (
        <div data-slot="problem" data-tone={TONES[problem]} role={TONES[problem] === "danger" ? "alert" : "status"}>
          <Icon name={TONES[problem] === "danger" ? "circle-alert" : "warning"} />
          <p>
            <Switch>
              <Match when={state.page.httpStatus === 407}>{t("ui.failure.proxyLogin")}</Match>
              <Match when={state.page.isUntrusted}>{t("quorvel.browser.untrusted")}</Match>
              <Match when={problem === "refused"}>
                {t("quorvel.browser.refused", { status: state.page.httpStatus ?? "" })}
              </Match>
              <Match when={problem !== "refused" && problem}>{(name) => t(`quorvel.browser.${name()}`)}</Match>
            </Switch>
          </p>
          <Show when={problem !== "verification"}>
            <Button variant="ghost" size="compact" onClick={() => navigate("reload")}>
              {t("quorvel.browser.reload")}
            </Button>
          </Show>
          {/* Reconnecting with new cookies doesn't help while offline. */}
          <Show when={problem !== "offline"}>
            <Button variant="ghost" size="compact" title={t("quorvel.browser.reconnect.hint")} onClick={reconnect}>
              {t("quorvel.browser.reconnect")}
            </Button>
          </Show>
        </div>
      )}
    </Show>
  )
}
