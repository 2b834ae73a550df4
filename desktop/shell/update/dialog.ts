import { type BrowserWindow, dialog, type MessageBoxOptions } from "electron"
import { write } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import type { DesktopUpdates } from "#desktop/shell/update/updates.ts"

/** Checks for updates from the menu, and shows the result in a dialog. The pages have their own display. */
export async function showUpdaterDialog(
  updates: Pick<DesktopUpdates, "check" | "install">,
  currentWindow: () => BrowserWindow | undefined
) {
  /** On macOS, a dialog without a window blocks the main process until it is closed. */
  function show(box: MessageBoxOptions) {
    const window = currentWindow()
    // A minimized window would hide the result.
    if (window?.isMinimized()) window.restore()
    return window ? dialog.showMessageBox(window, box) : dialog.showMessageBox(box)
  }
  async function showInstallFailure(error: unknown) {
    write("update", "quorvel update not installed", { error }, "error")
    await show({ type: "error", message: nativeT("desktop.updater.error.install-failed") })
  }

  const { status, version, messageKey } = await updates.check()

  if (status === "error" && messageKey)
    await show({
      type: "error",
      title: nativeT("desktop.updater.dialog.checkFailed.title"),
      message: nativeT(messageKey)
    })

  if (status === "up-to-date")
    await show({
      type: "info",
      title: nativeT("desktop.updater.dialog.upToDate.title"),
      message: nativeT("desktop.updater.dialog.upToDate.message")
    })

  if (status === "ready") {
    const buttons = [nativeT("desktop.recovery.action.quit"), nativeT("desktop.updater.dialog.later")]
    const message = nativeT("desktop.updater.dialog.ready.title")
    const box = {
      type: "info" as const,
      message,
      detail: version ?? "",
      buttons,
      defaultId: 0,
      cancelId: 1,
      noLink: true
    }
    if ((await show(box)).response === 0) await updates.install().catch(showInstallFailure)
  }
}
