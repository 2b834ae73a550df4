// Fits a writing page into the desktop. Style sheets and scripts go with the document, so this runs after every load.

import type { WebContents } from "electron"
import type { SidebarLabels } from "#common/bridge/tabs.ts"
import type { WritingRefresh } from "#desktop/workbench/injected/contract.ts"
import { injectedCode, insertStyles, runInWorld } from "#desktop/workbench/view/inject.ts"

/** Gives the page the desktop's controls for its list of files and its toolbar. */
export async function adaptWritingPage(page: WebContents, labels: SidebarLabels) {
  await insertStyles(page, "writing")
  await runInWorld(page, "writing", "writing-sidebar", labels)
}

/** See `WritingRefresh`. */
export const refreshWritingPage = (page: WebContents, documentID: string, onlyCanvas = false) =>
  page.mainFrame.executeJavaScript(injectedCode("writing-refresh", documentID, onlyCanvas)) as Promise<WritingRefresh>
