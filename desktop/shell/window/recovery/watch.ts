// Watches a main window's page: logs its messages, and shows the recovery dialog if it fails to load, crashes or hangs.

import type { BrowserWindow } from "electron"
import { write } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import { addressForLog } from "#desktop/shell/window/page/address.ts"
import { type Recovery, type RecoveryActions, showRecoveryDialog } from "#desktop/shell/window/recovery/dialog.ts"
import { createUnresponsiveSampler } from "#desktop/shell/window/recovery/sampler.ts"

/**
 * Chromium's code for a cancelled navigation, for example when another one replaces it. It is
 * logged but shows no dialog.
 */
const ERROR_ABORTED = -3
const LEVELS = { debug: "debug", info: "info", warning: "warn", error: "error" } as const

export function wireWindowRecovery(window: BrowserWindow, name: string, actions: RecoveryActions) {
  const page = window.webContents
  const isAlive = () => !window.isDestroyed() && !page.isDestroyed()
  // A destroyed page can't be asked for its address, so late messages are logged with an empty
  // one.
  const url = () => (isAlive() ? addressForLog(page.getURL()) : "")
  const log = (message: string, data?: object) =>
    write("window", message, { window: name, currentURL: url(), ...data }, "error")
  const sampler = createUnresponsiveSampler({
    name,
    url,
    canSample: () => isAlive() && !page.isDevToolsOpened(),
    callStack: async () => page.mainFrame.collectJavaScriptCallStack()
  })

  const show = (recovery: Recovery) =>
    void showRecoveryDialog(window, recovery, {
      relaunch() {
        // Writes the collected stacks before the app restarts, because they exist only in memory.
        sampler.stopAndFlush()
        actions.relaunch()
      },
      exportDebugLogs() {
        // The stacks must be in the log before it is exported. Sampling resumes afterwards only if
        // it was running and the dialog is about a hang. `finally` still hands the path or the
        // failure to the dialog.
        const wasSampling = sampler.stopAndFlush()
        return actions
          .exportDebugLogs()
          .finally(() => wasSampling && recovery.dismissAction === "keepWaiting" && sampler.start())
      }
    })

  // Takes the event's name first, so that one listener serves both events and the log tells them
  // apart. If both report while a dialog is open, the second is dropped, because its message is
  // the same.
  const onLoadFailure =
    (event: string) => (_: unknown, code: number, description: string, address: string, isMainFrame: boolean) => {
      const validatedURL = addressForLog(address)
      log("renderer load failed", { event, errorCode: code, errorDescription: description, validatedURL, isMainFrame })
      if (!isMainFrame || code === ERROR_ABORTED) return
      const detail = nativeT("desktop.recovery.loadFailed.detail", {
        url: validatedURL,
        code,
        description
      })
      show({ message: nativeT("desktop.recovery.loadFailed"), detail, dismissAction: "quit" })
    }
  page.on("did-fail-load", onLoadFailure("did-fail-load"))
  page.on("did-fail-provisional-load", onLoadFailure("did-fail-provisional-load"))

  page.on("render-process-gone", (_, details) => {
    // Stops the timers first, since a page without a process has no call stack to collect.
    sampler.stopAndFlush()
    log("renderer process gone", { details })
    // An exit code of 0 is shown as 0, because `??` replaces only null and undefined.
    const code = details.exitCode ?? nativeT("desktop.recovery.unknown")
    const detail = nativeT("desktop.recovery.terminated.detail", { code })
    show({ message: nativeT("desktop.recovery.terminated"), detail, dismissAction: "quit" })
  })
  // The initial controller belongs to no hang. It lets the `responsive` listener abort without a
  // check.
  let hang = new AbortController()
  page.on("unresponsive", () => {
    log("renderer unresponsive")
    sampler.start()
    // An aborted signal stays aborted, so every hang needs a new controller, or its dialog would
    // be dismissed at once.
    hang = new AbortController()
    const detail = nativeT("desktop.recovery.unresponsive.detail")
    show({
      message: nativeT("desktop.recovery.unresponsive"),
      detail,
      dismissAction: "keepWaiting",
      signal: hang.signal
    })
  })
  page.on("responsive", () => {
    log("renderer responsive")
    sampler.stopAndFlush()
    // Closes the open dialog of this hang. If that dialog is still queued behind another one, the
    // aborted signal keeps it from being shown.
    hang.abort()
  })
  // Clears the timers and logs what was collected if the window closes during a hang.
  window.once("closed", sampler.stopAndFlush)

  page.on("console-message", ({ level, message, lineNumber: line, sourceId }) => {
    write("renderer", message, undefined, LEVELS[level])
    // Messages whose text or source mentions a terminal are written to both logs.
    if (/terminal/i.test(message + sourceId)) write("pty", "console", { window: name, level, message, line, sourceId })
  })
  page.on("preload-error", (_, path, error) =>
    write("preload", "preload error", { window: name, path, error }, "error")
  )
}
