// The warning that offers the ways on when something has stopped working.

import { app, type BrowserWindow, dialog } from "electron"
import { logFailure } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

export interface RecoveryActions {
  relaunch: () => void
  exportDebugLogs: () => Promise<unknown>
}

export interface Recovery {
  message: string
  detail: string
  /** The third button, which Escape chooses too. */
  otherwise: "quit" | "keepWaiting" | "close"
}

const asking = new WeakSet<BrowserWindow>()

/** A window shows one at a time. */
export async function showRecoveryDialog(window: BrowserWindow, recovery: Recovery, actions: RecoveryActions) {
  if (asking.has(window)) return
  asking.add(window)
  const { message, detail, otherwise } = recovery
  const choices = ["relaunch", "exportLogs", otherwise] as const
  try {
    while (!window.isDestroyed()) {
      const buttons = choices.map((choice) => nativeT(`desktop.recovery.action.${choice}`))
      const box = { type: "warning" as const, message, detail, buttons, defaultId: 0, cancelId: 2, noLink: true }
      const choice = choices[(await dialog.showMessageBox(window, box)).response]
      // Closing the window cancels the box, and is no wish to quit.
      if (window.isDestroyed()) return
      if (choice === "relaunch") actions.relaunch()
      if (choice === "quit") app.quit()
      if (choice !== "exportLogs") return
      await actions.exportDebugLogs().catch(logFailure("main", "failed to export debug logs"))
    }
  } catch (error) {
    logFailure("window", "failed to show the recovery dialog")(error)
  } finally {
    asking.delete(window)
  }
}
