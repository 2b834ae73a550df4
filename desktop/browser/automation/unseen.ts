// Lets the agent work in a window that is minimized or covered. The system doesn't draw it, so its pages would count as
// hidden: panels wouldn't open, and each mouse event would take seconds.

import type { BrowserWindow, WebContents } from "electron"
import { sleep } from "#desktop/browser/automation/wait.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { afterAnswers } from "#desktop/shell/window/running-answer.ts"
import { protocolOf } from "#desktop/workbench/view/protocol.ts"
import { stageOf } from "#desktop/workbench/view/stage.ts"

const HEAD_START_MS = 1000

/** The windows in which the agent has worked since the answer began. */
const usedWindows = new Set<BrowserWindow>()
/** The pages that believe that they are visible and have the focus, and what listens to the user's input there. */
const awakePages = new Map<WebContents, () => void>()

/**
 * Delays a minimized window, so that one which the user can see gets the agent's command, if it shows the same
 * conversation. The agent stays in the window in which it has begun.
 */
export async function letSeenWindowsBegin(window: BrowserWindow) {
  if (window.isMinimized() && !usedWindows.has(window)) await sleep(HEAD_START_MS)
}

/** Draws the window during the work, even if the user can't see it. */
export async function withDrawnWindow<Value>(window: BrowserWindow, work: () => Promise<Value>) {
  usedWindows.add(window)
  window.webContents.setBackgroundThrottling(false)
  try {
    return await work()
  } finally {
    if (!window.isDestroyed()) window.webContents.setBackgroundThrottling(true)
    afterAnswers(forgetAnswer)
  }
}

/**
 * Makes the visible web page believe that it has the focus while the keyboard is elsewhere, until the answer ends. Menus
 * that the agent opens would close otherwise, and a page in an unseen window would be hidden.
 */
export function wakePage(window: BrowserWindow, page: WebContents) {
  const isUsed = () => window.isFocused() && stageOf(window).hasFocus()
  if (awakePages.has(page) || isUsed()) return
  const onInput = () => isUsed() && letSleep(page)
  awakePages.set(page, onInput)
  page.on("input-event", onInput)
  emulateFocus(page, true)
}

function letSleep(page: WebContents) {
  page.off("input-event", awakePages.get(page)!)
  awakePages.delete(page)
  if (!page.isDestroyed()) emulateFocus(page, false)
}

function forgetAnswer() {
  for (const page of awakePages.keys()) letSleep(page)
  usedWindows.clear()
}

/** Doesn't wait for the answer, because a new page gives none before its first navigation. */
const emulateFocus = (page: WebContents, enabled: boolean) =>
  void protocolOf(page)
    .sendCommand("Emulation.setFocusEmulationEnabled", { enabled })
    .catch(logFailure("research-browser", "failed to emulate the focus"))
