// The side panel, with tabs for the changes, the model's context and the project's files.

import { createMemo, createUniqueId, Match, Show, Switch } from "solid-js"
import { Dynamic } from "solid-js/web"
import { Button } from "#renderer/kit/control/button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { SessionContextTab } from "#renderer/session/context/context-tab.tsx"
import { SessionFileBrowserTab } from "#renderer/session/panel/browser/browser.tsx"
import { FileTreeColumn } from "#renderer/session/panel/column.tsx"
import { ActiveFile } from "#renderer/session/panel/file/active.tsx"
import { ChooseFileNotice, PaneBoundary } from "#renderer/session/panel/notices.tsx"
import type { PanelController } from "#renderer/session/panel/session-panel-controller.ts"
import { TabStrip } from "#renderer/session/panel/tab-strip.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import type { createSizing } from "#renderer/state/panel/sizing.ts"
import { SESSION_OPEN_FILE_TAB } from "#renderer/state/panel/tab-list.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import "./session-panel.css"

/**
 * The default export, because `lazy` expects one. The tabs and the file tree open independently of
 * each other, so the section can hold either or both. Closing the tabs unmounts their content,
 * including a file browser that `TabContent` would otherwise keep.
 */
export default function SessionSidePanel(props: { panel: PanelController; sizing: ReturnType<typeof createSizing> }) {
  const { view } = useSessionLayout()
  const { fileTree } = useLayout()
  const { t } = useLanguage()
  // Links the two halves for screen readers: the active tab names this id in `aria-controls`, and
  // the content below carries it.
  const contentID = createUniqueId()
  return (
    <section id="review-panel" data-component="side-panel" aria-label={t("session.panel.reviewAndFiles")}>
      <Show when={view().reviewPanel.opened()}>
        <div data-slot="side-panel-tabs">
          <TabStrip panel={props.panel} contentID={contentID} />
          <TabContent panel={props.panel} id={contentID} />
        </div>
      </Show>
      <Show when={fileTree.opened()}>
        <FileTreeColumn panel={props.panel} sizing={props.sizing} />
      </Show>
    </section>
  )
}

/**
 * Shows the content of the active tab. If there is a file browser and a file tab is active, no
 * case of the `Switch` applies, and the browser after it fills the space. Without a browser,
 * `ActiveFile` shows the file. A new kind of tab needs its own case, or it ends up at the notice
 * for choosing a file.
 */
function TabContent(props: { panel: PanelController; id: string }) {
  const { t } = useLanguage()
  const active = () => props.panel.activeTab()
  // Also true for the tab where a file is still to be chosen, which has no path and so isn't an
  // active file tab.
  const showsFiles = () => active() === SESSION_OPEN_FILE_TAB || props.panel.activeFileTab() !== undefined
  // Turns true once and stays so, because the memo gets its own last value. Going from the changes
  // to a file and back gives false, true, true. The browser is thus first created when a file tab
  // is shown, and then kept.
  const wasBrowsing = createMemo((was) => was || (props.panel.hasBrowser && showsFiles()), false)
  // `inert` keeps the mounted browser out of reach of focus and clicks while another tab is shown.
  return (
    <div id={props.id} role="tabpanel" data-slot="side-panel-content">
      <Switch>
        <Match when={active() === "review"}>
          <PaneBoundary>
            <Dynamic component={props.panel.review.Panel} />
          </PaneBoundary>
        </Match>
        <Match when={active() === "context"}>
          <PaneBoundary>
            <SessionContextTab />
          </PaneBoundary>
        </Match>
        <Match when={!props.panel.hasBrowser && showsFiles()}>
          <ActiveFile panel={props.panel} />
        </Match>
        <Match when={!showsFiles()}>
          <ChooseFileNotice>
            <Button variant="outline" size="small" onClick={() => props.panel.chooseFile()}>
              {t("command.file.open")}
            </Button>
          </ChooseFileNotice>
        </Match>
      </Switch>
      {/* Stays mounted to keep its filter and scroll position while another tab is shown. */}
      <Show when={wasBrowsing()}>
        <div data-slot="side-panel-browser" inert={!showsFiles()}>
          <SessionFileBrowserTab panel={props.panel} />
        </div>
      </Show>
    </div>
  )
}
