/*
 * Renders the sidebar of changed files: a tree while the filter is blank, a list while it has
 * text, and a note when nothing matches. Filter, width and open state come from the `state` passed
 * in; only the path last highlighted is kept here. Keys pressed in the filter field go through
 * `applyFileListKeyDown`, which either moves that path or reports a selection to the parent, and
 * the list and the field both follow the resulting highlight.
 */
import { createSignal, createUniqueId, type JSX, Match, Switch } from "solid-js"
import { applyFileListKeyDown } from "#renderer/content/review/panel/keys.ts"
import type { ChangeKind } from "#renderer/content/review/panel/review-files.ts"
import type { ReviewPanelState } from "#renderer/content/review/panel/review-panel-state.ts"
import { SessionReviewSidebar } from "#renderer/content/review/panel/sidebar.tsx"
import { SessionFileList } from "#renderer/content/tree/file-tree-list.tsx"
import { FileTree } from "#renderer/content/tree/tree.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface ChangedFilesProps {
  state: ReviewPanelState
  title: JSX.Element
  stats: JSX.Element
  /** Files that match the filter. */
  files: readonly string[]
  kinds: ReadonlyMap<string, ChangeKind>
  active: string | undefined
  onSelectFile: (path: string) => void
}

/** Shows the changed files as a tree or, while they are filtered, as a list in which the filter's keys move. */
export function ReviewPanelSidebar(props: ChangedFilesProps) {
  const { t } = useLanguage()
  // Ties the filter field to the list: it is the list's id and the prefix of its options' ids.
  const listID = createUniqueId()
  // Can name a file that the filter has since excluded. The highlight then falls back to the first
  // match, and returns if the file matches again.
  const [chosenPath, setChosenPath] = createSignal<string>()
  // Spaces alone don't count as a filter, so the tree stays.
  const isSearching = () => props.state.filter().trim() !== ""
  const highlightedPath = () =>
    isSearching() ? (props.files.find((path) => path === chosenPath()) ?? props.files[0]) : undefined
  // The number is the position among the current matches, so the third file ends in -2 and gets
  // another id when the filter changes.
  const optionID = (path: string) => `${listID}-${props.files.indexOf(path)}`

  function onKeyDown(event: KeyboardEvent) {
    // The tree has no highlight to move, so the key keeps its default effect.
    if (!isSearching()) return
    applyFileListKeyDown(event, props.files, highlightedPath(), {
      onHighlight: setChosenPath,
      onSelect: props.onSelectFile
    })
  }

  // A click moves the highlight too, so the arrow keys continue from the clicked file.
  function choose(path: string) {
    setChosenPath(path)
    props.onSelectFile(path)
  }

  return (
    <SessionReviewSidebar
      open={props.state.sidebarOpened()}
      transition={props.state.sidebarTransition()}
      width={props.state.sidebarWidth()}
      onWidthChange={props.state.resizeSidebar}
      title={props.title}
      stats={props.stats}
      filter={props.state.filter()}
      onFilterChange={props.state.setFilter}
      onFilterKeyDown={onKeyDown}
      filterControls={listID}
      filterExpanded={highlightedPath() !== undefined}
      filterActiveDescendant={highlightedPath() ? optionID(highlightedPath()!) : undefined}
    >
      <Switch fallback={<p data-slot="file-panel-sidebar-note">{t("ui.sessionReviewV2.noMatch")}</p>}>
        <Match when={!isSearching()}>
          <FileTree
            allowed={props.files}
            kinds={props.kinds}
            active={props.active}
            draggable={false}
            onFileClick={(node) => props.onSelectFile(node.originalPath)}
          />
        </Match>
        <Match when={props.files.length > 0}>
          <SessionFileList
            id={listID}
            optionID={optionID}
            files={props.files}
            kinds={props.kinds}
            active={props.active}
            highlighted={highlightedPath()}
            onFileClick={choose}
          />
        </Match>
      </Switch>
    </SessionReviewSidebar>
  )
}
