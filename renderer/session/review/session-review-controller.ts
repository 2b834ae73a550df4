// The state of the review of the open session.

import { batch, createMemo, createSignal } from "solid-js"
import { filterFiles, reviewDiffKinds, sortInTreeOrder } from "#renderer/content/review/panel/review-files.ts"
import { createReviewPanelState } from "#renderer/content/review/panel/review-panel-state.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { createWindowWidth, DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { createSessionReviewData } from "#renderer/session/review/data/data.ts"
import { createFirstVersion } from "#renderer/session/review/first-version.ts"
import { createUnfinishedComments } from "#renderer/session/review/unfinished-comments.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import type { ReviewMode } from "#renderer/state/layout/record.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

export type Review = ReturnType<typeof createReview>

export function createReview() {
  const layout = useLayout()
  const file = useFile()
  const { params, tabs, view } = useSessionLayout()
  const { general } = useSettings()
  const windowWidth = createWindowWidth()
  const isClassic = !general.newLayoutDesigns()
  // In the classic design, a narrow window has a tab with the number of changed files.
  const showsCount = () => isClassic && windowWidth() < DESKTOP_WIDTH
  const isWanted = createMemo(() => view().reviewPanel.opened() || layout.fileTree.opened() || showsCount())
  const { commentStateOf, commentedViews } = createUnfinishedComments()
  const data = createSessionReviewData(isWanted, commentedViews)
  const firstVersion = createFirstVersion()
  const storedPanelState = createReviewPanelState()
  const panelState = {
    ...storedPanelState,
    /** The column at the panel's edge contains the same list, and the preview needs the space. */
    sidebarOpened: () => storedPanelState.sidebarOpened() && !layout.fileTree.opened()
  }
  const paths = createMemo(() => sortInTreeOrder(data.diffs().map(({ file }) => file)), [], { equals: sameItems })
  const kinds = createMemo(() => reviewDiffKinds(data.diffs()))
  // The filter applies only while its field is visible.
  const files = createMemo(() => filterFiles(paths(), panelState.sidebarOpened() ? panelState.filter() : ""))

  // Keeps the shown file when the agent changes one that is sorted before it. The classic list shows all files.
  const activeDiff = createMemo<string | undefined>(
    (shown) =>
      [view().review.file(), shown].find((path) => path && paths().includes(path)) ??
      (isClassic ? undefined : paths()[0])
  )

  /** The file that the classic list should scroll to. Reset afterwards. */
  const [wantedFile, setWantedFile] = createSignal<string>()

  const selectFile = (path: string) => view().review.setFile(path)

  /** Also activates the review tab. Otherwise it would disappear if the new mode has no changes. */
  const setMode = (mode: ReviewMode) =>
    batch(() => {
      tabs().setActive("review")
      view().review.setMode(mode)
    })

  const focusReviewDiff = (path: string) =>
    batch(() => {
      view().reviewPanel.open()
      tabs().setActive("review")
      selectFile(path)
      setWantedFile(path)
    })

  return {
    ...data,
    firstVersion,
    isWanted,
    canReview: () => params.id !== undefined,
    hasReview: () => paths().length > 0,
    reviewCount: () => paths().length,
    paths,
    kinds,
    files,
    activeDiff,
    setMode,
    selectFile,
    focusReviewDiff,
    wantedFile,
    forgetWantedFile: () => void setWantedFile(),
    openFile: (path: string) => tabs().open(file.tab(path)),
    commentStateOf,
    commentStateOfChange: (path: string) => commentStateOf(data.viewOf(path)),
    panelState
  }
}
