// Asks before closing the last window, quitting or restarting interrupts an answer. This concerns only what the user does
// in the app: the system's request to quit is never delayed, even if the question is open.

import { BrowserWindow, dialog } from "electron"
import { logFailure } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

type Interruption = "quit" | "relaunch"

/** The windows whose page has reported a running answer. */
const answering = new WeakSet<BrowserWindow>()
let question: Promise<unknown> | undefined

const endListeners = new Set<() => void>()

export function setAnswering(window: BrowserWindow, isRunning: boolean) {
  if (isRunning) answering.add(window)
  else answering.delete(window)
  if (isAnswering()) return
  for (const act of endListeners) act()
  endListeners.clear()
}

const answeringWindow = () => BrowserWindow.getAllWindows().find((window) => answering.has(window))

export const isAnswering = () => answeringWindow() !== undefined

/** Acts once when the last running answer ends, or at once if none is running. */
export const afterAnswers = (act: () => void) => void (isAnswering() ? endListeners.add(act) : act())

/** Acts at once if no answer is running, and otherwise only if the user agrees. */
export function askBeforeInterrupting(interruption: Interruption, act: () => void) {
  const window = answeringWindow()
  if (!window) return act()
  question ??= ask(BrowserWindow.getFocusedWindow() ?? window, interruption)
    // A failure must not keep the app from closing.
    .catch((error: unknown) => {
      logFailure("window", "failed to ask about a running answer")(error)
      return true
    })
    .then((isAgreed) => isAgreed && act())
    .finally(() => (question = undefined))
}

async function ask(window: BrowserWindow, interruption: Interruption) {
  // A minimized window would hide the question.
  if (window.isMinimized()) window.restore()
  const { response } = await dialog.showMessageBox(window, {
    type: "question",
    message: nativeT(`desktop.answering.${interruption}`),
    buttons: [nativeT(`desktop.recovery.action.${interruption}`), nativeT("desktop.documents.cancel")],
    defaultId: 1,
    cancelId: 1,
    noLink: true
  })
  return response === 0
}
