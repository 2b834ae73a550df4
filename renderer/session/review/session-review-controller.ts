// What the review of the routed session shows.

import { batch, createMemo, createSignal } from "solid-js"
import { createWindowWidth, DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { filterFiles, inTreeOrder, reviewDiffKinds } from "#renderer/review/panel/review-files.ts"
import { createReviewPanelV2State } from "#renderer/review/panel/review-panel-state.ts"
import { createSessionReviewData } from "#renderer/session/review/data/data.ts"
import { createNotes } from "#renderer/session/review/notes.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import type { ReviewMode } from "#renderer/state/layout/record.ts"
import { sameList } from "#renderer/state/panel/tab-list.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

export type Review = ReturnType<typeof createReview>

export function createReview() {
  const [layout, file, { params, sessionKey, tabs, view }] = [useLayout(), useFile(), useSessionLayout()]
  const [{ general }, windowWidth] = [useSettings(), createWindowWidth()]
  const isClassic = !general.newLayoutDesigns()
  // In a small window of that design a tab tells how many files have changed.
  const isCounted = () => isClassic && windowWidth() < DESKTOP_WIDTH
  const wanted = createMemo(() => view().reviewPanel.opened() || layout.fileTree.opened() || isCounted())
  const data = createSessionReviewData(wanted)
  const panelState = createReviewPanelV2State()
  const paths = createMemo(() => inTreeOrder(data.diffs().map(({ file }) => file)), [], { equals: sameList })
  const kinds = createMemo(() => reviewDiffKinds(data.diffs()))
  // A filter that can't be seen hides nothing.
  const files = createMemo(() => filterFiles(paths(), panelState.sidebarOpened() ? panelState.filter() : ""))

  // What she is reading stays when the agent changes a file that sorts before it. The classic list shows all at once.
  const activeDiff = createMemo<string | undefined>(
    (shown) =>
      [view().review.file(), shown].find((path) => path && paths().includes(path)) ??
      (isClassic ? undefined : paths()[0])
  )

  /** Until the list of all changes has brought it into view. */
  const [wantedFile, setWantedFile] = createSignal<string>()

  const selectFile = (path: string) => view().review.setFile(path)

  /** The review may stand there only because there are changes, and a mode without any must not take it away. */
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
    wanted,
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
    noteOf: createNotes(sessionKey),
    panelState
  }
}
