// Shows failures that no page is waiting for.

import { type BrowserWindow, dialog } from "electron"
import type { Recovery } from "#common/node/sqlite-recovery.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { nativeLocale, nativeT, nativeTextsArrived } from "#desktop/shell/native-text.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { storageTrouble } from "#desktop/shell/storage/trouble.ts"
import { type RecoveryActions, showRecoveryDialog } from "#desktop/shell/window/recovery/dialog.ts"

/**
 * Waits for the page, which sends the texts in the user's language. If it never does, the notice is in the system's.
 */
const LANGUAGE_WAIT_MS = 60_000

/**
 * The promise should settle when the notice is closed, because the next notice waits for it.
 */
type Notice = (window: BrowserWindow) => Promise<unknown>

/** `currentWindow` returns the window for the notices, or undefined while the app quits. */
export function createNotices(currentWindow: () => BrowserWindow | undefined, actions: RecoveryActions) {
  // Stores are read before the page has sent the user's language, so the notices wait.
  let lastNotice: Promise<unknown> | undefined
  // Queues the notices, so that two dialogs never compete. The first one waits for the texts or
  // for the time limit, and each later one for its predecessor. The `catch` at the end of each
  // link keeps one failed notice from blocking those after it.
  function show(notice: Notice) {
    lastNotice = (lastNotice ?? resolvesWithin(LANGUAGE_WAIT_MS, nativeTextsArrived))
      .then(() => {
        // The window is looked up when the notice's turn comes, because the one from the time of
        // the failure may be closed by then. Without a window, the notice is dropped.
        const window = currentWindow()
        return window && notice(window)
      })
      .catch(logFailure("main", "failed to show a notice"))
  }

  // Each of these keys needs a second text under the same key with ".detail" appended, which
  // `warn` looks up.
  type Trouble =
    | "desktop.storage.damaged"
    | "desktop.storage.writeFailed"
    | "desktop.unsaved.kept"
    | "desktop.unsaved.lost"
  // `texts` is a function so that the translation happens only when the dialog opens. Ready
  // strings would be in whatever language was set when the failure was reported.
  const showWarning = (texts: () => { message: string; detail: string }) =>
    show((window) =>
      dialog.showMessageBox(window, {
        type: "warning",
        ...texts(),
        buttons: [nativeT("desktop.recovery.action.close")],
        noLink: true
      })
    )
  const warn = (key: Trouble, values: Record<string, string>) =>
    showWarning(() => ({ message: nativeT(key, values), detail: nativeT(`${key}.detail`, values) }))
  storageTrouble.on("damaged", (path) => warn("desktop.storage.damaged", { path }))
  // A path means that the unsaved text was kept in a file there. Without one it is reported as
  // lost.
  storageTrouble.on("unsaved", (title, path) =>
    path ? warn("desktop.unsaved.kept", { title, path }) : warn("desktop.unsaved.lost", { title })
  )
  storageTrouble.on("unwritable", (error) => warn("desktop.storage.writeFailed", { error: String(error) }))

  storageTrouble.on("recovered", (content, recovery) =>
    showWarning(() => ({ message: nativeT(`desktop.database.${content}`), detail: describeRecovery(recovery) }))
  )
  storageTrouble.on("unreadable", () =>
    show((window) => {
      const message = nativeT("desktop.database.unreadable")
      const detail = nativeT("desktop.database.unreadable.detail")
      return showRecoveryDialog(window, { message, detail, dismissAction: "close" }, actions)
    })
  )

  return {
    serverStopped: (code: number) =>
      show((window) => {
        const message = nativeT("desktop.recovery.serverStopped")
        const detail = nativeT("desktop.recovery.serverStopped.detail", { code })
        return showRecoveryDialog(window, { message, detail, dismissAction: "close" }, actions)
      })
  }
}

function describeRecovery({ readable, copiedAt, keptAt }: Recovery) {
  // The time of the copy matters only if something couldn't be read. With `readable` "all" the key
  // is "desktop.database.all", even if `copiedAt` is set. With another value and a time, the key
  // ends in "Copied" and the text names the time.
  const isCopied = readable !== "all" && copiedAt !== undefined
  // `Intl` needs the standard tag for traditional Chinese. The other locales are passed on
  // unchanged.
  const language = nativeLocale() === "zht" ? "zh-Hant" : nativeLocale()
  const format = new Intl.DateTimeFormat(language, { dateStyle: "long", timeStyle: "short" })
  const outcome = isCopied
    ? nativeT(`desktop.database.${readable}Copied`, { time: format.format(copiedAt) })
    : nativeT(`desktop.database.${readable}`)
  return nativeT("desktop.database.detail", { outcome, path: keptAt })
}
