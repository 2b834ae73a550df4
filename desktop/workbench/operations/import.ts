// Lets the user choose documents or a LaTeX folder, and imports them. Stops if the account changes.

import type { MessageBoxOptions, OpenDialogOptions, OpenDialogReturnValue } from "electron"
import {
  documentImportFormats,
  type DocumentImportMode,
  type DocumentImportProgress,
  type DocumentImportResult
} from "#common/cloud/import.ts"
import { compareNames } from "#common/file-name/name-order.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import { confirmAccount, type SignedIn } from "#desktop/workbench/run-as-account.ts"

interface ImportWindow {
  isDestroyed(): boolean
  once(event: "closed", listener: () => void): unknown
  off(event: "closed", listener: () => void): unknown
}

interface ImportDialogs<Window> {
  showOpenDialog(window: Window, options: OpenDialogOptions): Promise<OpenDialogReturnValue>
  showMessageBox(window: Window, options: MessageBoxOptions): Promise<{ response: number }>
}

const LISTED_FILES = 12
/**
 * These are positions in the buttons array of confirmationOptions, so both must change together.
 */
const [IMPORT, CANCEL] = [0, 1]

export function createDesktopDocumentImport<Window extends ImportWindow>(
  pendingRuntime: Promise<SignedIn & { client: QuorvelClient }>,
  dialog: ImportDialogs<Window>,
  tellProgress: (window: Window, progress: DocumentImportProgress) => void
) {
  // Holds the windows with an import in progress. Being weak, it doesn't keep a closed window in
  // memory.
  const busyWindows = new WeakSet<Window>()

  // Fixes the user before the first dialog and compares against that ID after the waits, since the
  // account can change while a dialog is open.
  async function run(window: Window, mode: DocumentImportMode, abort: AbortSignal): Promise<DocumentImportResult> {
    const runtime = await pendingRuntime
    const accountID = runtime.adoption.current()?.userID
    if (!accountID) return { status: "login" }
    const isSameAccount = () => runtime.adoption.current()?.userID === accountID
    const canContinue = () => !window.isDestroyed() && isSameAccount()

    const { canceled, filePaths: paths } = await dialog.showOpenDialog(window, openDialogOptions(mode))
    if (canceled || paths.length === 0 || window.isDestroyed()) return { status: "cancelled" }
    // The sign-in is confirmed before the users are compared, so a sign-out during the dialog is
    // told as "login", and "account-changed" is left for another user.
    if (!(await confirmAccount(runtime).catch(logFailure("auth", "failed to confirm the sign-in"))))
      return { status: "login" }
    if (!isSameAccount()) return { status: "account-changed" }

    // Checks before and after the question: before, so that no dialog opens for a closed window or
    // another account, and after, because either can happen while the user decides.
    const approve = async (name: string, files: string[]) =>
      canContinue() &&
      (await dialog.showMessageBox(window, confirmationOptions(name, files))).response === IMPORT &&
      canContinue()
    // The batch code is loaded here, so a cancelled dialog or a failed sign-in never loads it.
    const { importSelectedDocuments } = await import("#desktop/cloud/import/batch.ts")
    const onProgress = (progress: DocumentImportProgress) => tellProgress(window, progress)
    const input = { paths, mode, accountID, abort, onProgress }
    const batch = await importSelectedDocuments(runtime.client, input, approve)
    // The batch result is dropped if the user changed meanwhile. Documents the user declined don't
    // change the status, which stays "complete".
    return isSameAccount() ? { status: "complete", ...batch } : { status: "account-changed" }
  }

  return async (window: Window, mode: DocumentImportMode): Promise<DocumentImportResult> => {
    if (mode !== "files" && mode !== "latex-folder") return { status: "unavailable" }
    // The check and the mark below have no await between them, so two calls can't both pass.
    if (busyWindows.has(window)) return { status: "busy" }
    const closing = new AbortController()
    // Closing the window aborts the signal that the batch receives as `abort`.
    const onClosed = () => closing.abort()
    busyWindows.add(window)
    window.once("closed", onClosed)
    try {
      // The await is needed: without it, a rejection would bypass the catch, and the finally block
      // would free the window while the import still runs.
      return await run(window, mode, closing.signal)
    } catch (error) {
      logFailure("import", "failed to import documents")(error)
      return { status: "unavailable" }
    } finally {
      busyWindows.delete(window)
      // Without this, a window that stays open would gain one more listener with every import.
      window.off("closed", onClosed)
    }
  }
}

function openDialogOptions(mode: DocumentImportMode): OpenDialogOptions {
  if (mode === "latex-folder") return { title: nativeT("desktop.dialog.chooseFolder"), properties: ["openDirectory"] }
  return {
    title: nativeT("desktop.dialog.chooseFile"),
    buttonLabel: nativeT("desktop.documents.import"),
    properties: ["openFile", "multiSelections"],
    filters: [{ name: nativeT("desktop.dialog.files"), extensions: Object.values(documentImportFormats).flat() }]
  }
}

/**
 * The detail has a summary with the full count, then at most twelve names: 30 files give 14 lines,
 * the last being "…", and 12 files give 13 lines without it. Sorting makes a copy, so the caller's
 * array keeps its order. Cancel is both the default and the answer to a dismissed dialog, so an
 * import needs a deliberate click.
 */
const confirmationOptions = (name: string, files: string[]): MessageBoxOptions => ({
  type: "question",
  message: nativeT("desktop.documents.confirmImport", { name }),
  detail: [
    nativeT("desktop.documents.importSummary", { count: files.length }),
    ...files.toSorted(compareNames).slice(0, LISTED_FILES),
    ...(files.length > LISTED_FILES ? ["…"] : [])
  ].join("\n"),
  buttons: [nativeT("desktop.documents.import"), nativeT("desktop.documents.cancel")],
  defaultId: CANCEL,
  cancelId: CANCEL,
  noLink: true
})
