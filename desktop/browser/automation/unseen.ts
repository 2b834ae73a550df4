// Lets the agent work in a window that is minimized or covered. The system doesn't draw it, so its pages would count as
// hidden: panels wouldn't open, and each mouse event would take seconds.

import type { BrowserWindow, WebContents } from "electron"
import { logFailure } from "#desktop/shell/log/log.ts"
import { afterAnswers } from "#desktop/shell/window/running-answer.ts"
import { protocolOf } from "#desktop/workbench/view/protocol.ts"
import { stageOf } from "#desktop/workbench/view/stage.ts"

/** The pages that believe that they are visible and have the focus. */
const awakePages = new Set<WebContents>()

/** Draws the window during the work, even if the user can't see it. */
export async function withDrawnWindow<Value>(window: BrowserWindow, work: () => Promise<Value>) {
  window.webContents.setBackgroundThrottling(false)
  try {
    return await work()
  } finally {
    if (!window.isDestroyed()) window.webContents.setBackgroundThrottling(true)
    afterAnswers(letPagesSleep)
  }
}

/**
 * Makes the visible web page believe that it has the focus while the keyboard is elsewhere, until the answer ends. Menus
 * that the agent opens would close otherwise, and a page in an unseen window would be hidden.
 */
export function wakePage(window: BrowserWindow, page: WebContents) {
  const isUsed = () => window.isFocused() && stageOf(window).hasFocus()
  if (awakePages.has(page) || isUsed()) return
  awakePages.add(page)
  emulateFocus(page, true)
  page.on("input-event", function sleepIfUsed() {
    if (awakePages.has(page) && !isUsed()) return
    page.off("input-event", sleepIfUsed)
    if (awakePages.delete(page)) emulateFocus(page, false)
  })
}

function letPagesSleep() {
  for (const page of awakePages) if (!page.isDestroyed()) emulateFocus(page, false)
  awakePages.clear()
}

/** Doesn't wait for the answer, because a new page gives none before its first navigation. */
const emulateFocus = (page: WebContents, enabled: boolean) =>
  void protocolOf(page)
    .sendCommand("Emulation.setFocusEmulationEnabled", { enabled })
    .catch(logFailure("research-browser", "failed to emulate the focus"))
