// The dialog that offers what to do after a failure.

import { app, type BrowserWindow, dialog } from "electron"
import { logFailure } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

export interface RecoveryActions {
  relaunch: () => void
  /** Returns the path of the file. */
  exportDebugLogs: () => Promise<string>
}

export interface Recovery {
  message: string
  detail: string
  /** The third button, which is also chosen by Escape. */
  dismissAction: "quit" | "keepWaiting" | "close"
  /** Aborted when the failure is over. The dialog then closes by itself. */
  signal?: AbortSignal
}

/** The dialog that each window currently shows. */
const questions = new WeakMap<BrowserWindow, Question>()

interface Question {
  recovery: Recovery
  actions: RecoveryActions
  /** The latest other failure that has occurred while the dialog is open. */
  next?: Question
}

/** Shows a recovery dialog. A window shows only one at a time. */
export async function showRecoveryDialog(window: BrowserWindow, recovery: Recovery, actions: RecoveryActions) {
  const question: Question = { recovery, actions }
  const currentQuestion = questions.get(window)
  if (currentQuestion) {
    if (currentQuestion.recovery.message !== recovery.message) currentQuestion.next = question
    return
  }
  questions.set(window, question)
  const isAnswered = await ask(window, question).catch(logFailure("window", "failed to show the recovery dialog"))
  questions.delete(window)
  const { next } = question
  if (isAnswered && next && !next.recovery.signal?.aborted)
    await showRecoveryDialog(window, next.recovery, next.actions)
}

/** Returns false if the app quits or the window is closed. */
async function ask(window: BrowserWindow, { recovery, actions }: Question) {
  const { message, dismissAction } = recovery
  let { detail, signal } = recovery
  const choices = ["relaunch", "exportLogs", dismissAction] as const
  // The dialog may appear while the user is typing, and receive an Enter that was meant for a message. So the default
  // button must not end anything.
  const defaultId = choices.indexOf(dismissAction === "quit" ? "exportLogs" : dismissAction)
  while (!window.isDestroyed()) {
    const buttons = choices.map((choice) => nativeT(`desktop.recovery.action.${choice}`))
    const type = "warning" as const
    const box = { type, message, detail, buttons, defaultId, cancelId: 2, noLink: true, ...(signal && { signal }) }
    const choice = choices[(await dialog.showMessageBox(window, box)).response]
    // Closing the window cancels the dialog, which doesn't mean that the user wants to quit.
    if (window.isDestroyed()) return false
    if (choice === "relaunch") actions.relaunch()
    if (choice === "quit") app.quit()
    if (choice !== "exportLogs") return choice === dismissAction && choice !== "quit"
    const path = await actions.exportDebugLogs().catch(logFailure("main", "failed to export debug logs"))
    const outcome = path ? nativeT("desktop.recovery.logsSaved", { path }) : nativeT("desktop.recovery.logsFailed")
    detail = `${recovery.detail}\n\n${outcome}`
    // The user still needs the path of the logs.
    signal = undefined
  }
  return false
}
