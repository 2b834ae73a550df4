// Adapts a writing page to the desktop. Must be called after each load, because style sheets and scripts are lost with
// the document.

import type { WebContents } from "electron"
import type { SidebarLabels } from "#common/bridge/tabs.ts"
import type { WritingRefresh } from "#desktop/workbench/injected/contract.ts"
import { injectedCode, insertStyles, runInWorld } from "#desktop/workbench/view/inject.ts"

/** Adds the desktop's buttons for the list of files and the toolbar. */
export async function adaptWritingPage(page: WebContents, labels: SidebarLabels) {
  await insertStyles(page, "writing")
  await runInWorld(page, "writing", "writing-sidebar", labels)
}

/** See `WritingRefresh`. */
export const refreshWritingPage = (page: WebContents, documentID: string, onlyCanvas = false) =>
  page.mainFrame.executeJavaScript(injectedCode("writing-refresh", documentID, onlyCanvas)) as Promise<WritingRefresh>
