// The tabs of the side panel, and opening files in them.

import { batch, createSignal } from "solid-js"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { createSessionPageReview } from "#renderer/session/review/review.tsx"
import { useFile } from "#renderer/state/file/file.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { createSessionTabs } from "#renderer/state/panel/session-tabs.ts"
import { SESSION_OPEN_FILE_TAB } from "#renderer/state/panel/tab-list.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

export type PanelController = ReturnType<typeof createPanelController>

export function createPanelController() {
  const { tabs, view } = useSessionLayout()
  const file = useFile()
  const review = createSessionPageReview()
  const { fileTree } = useLayout()
  const { general } = useSettings()
  const command = useCommand()
  /** The classic design has no file browser. It opens files from the tree at the panel's edge, or by searching. */
  const hasBrowser = general.newLayoutDesigns()
  const model = createSessionTabs({
    tabs,
    pathFromTab: file.pathFromTab,
    normalizeTab: file.tab,
    review: review.canReview,
    // The review tab is shown until the changes are known, with a loader or an error.
    hasReview: () => review.hasReview() || !review.diffsReady(),
    fileBrowser: () => hasBrowser
  })
  /** True until the file browser, which may still be loading, has focused its filter. */
  const [wantsFilter, setWantsFilter] = createSignal(false)

  function showTab(tab: string, action: "open" | "previewTab") {
    batch(() => {
      const wasChoosing = model.activeTab() === SESSION_OPEN_FILE_TAB
      tabs()[action](tab)
      // Closes the tab for choosing a file. After a reload it is no longer a preview tab, which would be replaced.
      if (wasChoosing && file.pathFromTab(tab)) tabs().close(SESSION_OPEN_FILE_TAB)
      view().reviewPanel.open()
      if (!hasBrowser && file.pathFromTab(tab)) fileTree.setTab("all")
    })
  }

  function openFileBrowser() {
    showTab(SESSION_OPEN_FILE_TAB, "previewTab")
    setWantsFilter(true)
  }

  return {
    ...model,
    review,
    hasBrowser,
    wantsFilter,
    setWantsFilter,
    isTemporary: (tab: string) => tabs().preview() === tab,
    activate: (tab: string) => tabs().setActive(tab),
    open: (tab: string) => showTab(tab, "open"),
    close: (tab: string) => tabs().close(tab),
    /** Moves a tab to the position of the file tab at `index`. */
    move(tab: string, index: number) {
      const position = tabs()
        .all()
        .indexOf(model.openedTabs()[index] ?? tab)
      if (position >= 0) tabs().move(tab, position)
    },
    openFile: (path: string) => showTab(file.tab(path), "open"),
    previewFile: (path: string) => showTab(file.tab(path), "previewTab"),
    chooseFile: () => (hasBrowser ? openFileBrowser() : command.trigger("file.open"))
  }
}
