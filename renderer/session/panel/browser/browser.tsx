// The file browser: the project's files as a tree or as search results, beside the selected file.

import { createEffect, createMemo, createSignal, createUniqueId, Match, Switch } from "solid-js"
import { SessionFilePanel } from "#renderer/content/review/panel/shell.tsx"
import { SessionReviewSidebar } from "#renderer/content/review/panel/sidebar.tsx"
import { SessionFileList } from "#renderer/content/tree/file-tree-list.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createFileSearch } from "#renderer/session/panel/browser/search.ts"
import { DirectoryTree } from "#renderer/session/panel/browser/tree.tsx"
import { ActiveFile } from "#renderer/session/panel/file/active.tsx"
import { ChooseFileNotice, Loading, Note } from "#renderer/session/panel/notices.tsx"
import type { PanelController } from "#renderer/session/panel/session-panel-controller.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { placeName } from "#renderer/state/project/avatar.ts"
import { projectForDirectory } from "#renderer/state/project/workspace.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

export function SessionFileBrowserTab(props: { panel: PanelController }) {
  const file = useFile()
  const { t } = useLanguage()
  const path = createMemo(() => file.pathFromTab(props.panel.activeFileTab() ?? ""))
  return (
    <SessionFilePanel sidebar={<Sidebar panel={props.panel} active={path()} />}>
      <ActiveFile panel={props.panel} fallback={<ChooseFileNotice title={t("command.file.open")} />} />
    </SessionFilePanel>
  )
}

function Sidebar(props: { panel: PanelController; active: string | undefined }) {
  const sdk = useSDK()
  const layout = useLayout()
  const { t } = useLanguage()
  const search = createFileSearch((path) => props.panel.openFile(path))
  const [field, setField] = createSignal<HTMLInputElement>()
  const state = () => props.panel.review.panelState
  const project = () => projectForDirectory(sdk().directory, layout.projects.list()) ?? { worktree: sdk().directory }
  const resultsID = `session-file-browser-results-${createUniqueId()}`
  const optionID = (path: string) => `${resultsID}-option-${search.files().indexOf(path)}`
  const activeOption = () => {
    const path = search.highlighted()
    return path && optionID(path)
  }

  createEffect(() => {
    if (!props.panel.wantsFilter() || !field()?.isConnected) return
    field()?.focus()
    props.panel.setWantsFilter(false)
  })

  function previewResult(path: string) {
    search.highlight(path)
    props.panel.previewFile(path)
  }

  return (
    <SessionReviewSidebar
      open={props.active === undefined || state().sidebarOpened()}
      transition={state().sidebarTransition()}
      title={placeName(project(), t)}
      width={state().sidebarWidth()}
      onWidthChange={state().resizeSidebar}
      filter={search.filter()}
      onFilterChange={search.setFilter}
      onFilterKeyDown={search.onKeyDown}
      filterRef={setField}
      filterControls={resultsID}
      filterActiveDescendant={activeOption()}
      filterExpanded={search.files().length > 0}
    >
      <Switch fallback={<Note>{t("ui.sessionReviewV2.noMatch")}</Note>}>
        <Match when={!search.query()}>
          <DirectoryTree
            kinds={props.panel.review.kinds()}
            active={props.active}
            onFileClick={(node) => props.panel.previewFile(node.originalPath)}
            onFileDoubleClick={(node) => props.panel.openFile(node.originalPath)}
          />
        </Match>
        <Match when={search.isLoading()}>
          <Loading />
        </Match>
        <Match when={search.hasFailed()}>
          <Note>{t("palette.failed")}</Note>
        </Match>
        <Match when={search.files().length > 0}>
          <SessionFileList
            id={resultsID}
            optionID={optionID}
            files={search.files()}
            kinds={props.panel.review.kinds()}
            active={props.active}
            highlighted={search.highlighted()}
            onFileClick={previewResult}
            onFileDoubleClick={props.panel.openFile}
          />
        </Match>
      </Switch>
    </SessionReviewSidebar>
  )
}
