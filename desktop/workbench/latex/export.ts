// Exports a project as a PDF or ZIP file.

import type { BrowserWindow, SaveDialogOptions, SaveDialogReturnValue } from "electron"
import type { LatexExportFormat } from "#common/latex/records.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { saveResponse } from "#desktop/cloud/save-file.ts"
import { shortenName } from "#desktop/cloud/shorten-name.ts"
import type { SignedIn } from "#desktop/workbench/run-as-account.ts"

export interface SaveDialog {
  showSaveDialog(window: BrowserWindow, options: SaveDialogOptions): Promise<SaveDialogReturnValue>
}

interface Scope extends Pick<SignedIn, "adoption"> {
  client: QuorvelClient
  userID: string
  window: BrowserWindow
  dialog: SaveDialog
}

const CAPABILITIES = { pdf: "latex.pdf", zip: "latex.download" } as const
const MAX_NAME_LENGTH = 100
/** File systems allow 255 bytes including the extension. */
const MAX_NAME_BYTES = 250

export async function exportProject(scope: Scope, projectID: string, format: LatexExportFormat) {
  const { client, adoption, userID, window, dialog } = scope
  // A plain lookup would also find inherited names, so `toString` would pass as a format.
  // Object.hasOwn admits only `pdf` and `zip`, before any request is sent.
  if (!Object.hasOwn(CAPABILITIES, format)) throw new Error("Invalid export format")
  // The account can change while the dialog is open or the download runs.
  const generation = adoption.generation()
  // Runs after each wait in this function and is also handed to saveResponse, so that a switch of
  // account during the download can still stop the export.
  const requireSameAccount = () => {
    if (adoption.generation() !== generation) throw new Error("Account changed")
  }

  const { title } = await client.latexProject(projectID, { userID })
  requireSameAccount()
  const options = {
    defaultPath: `${fileNameOf(title)}.${format}`,
    filters: [{ name: format.toUpperCase(), extensions: [format] }]
  }
  const { canceled, filePath } = await dialog.showSaveDialog(window, options)
  requireSameAccount()
  if (canceled || !filePath) return { cancelled: true }

  const response = await client.ecosystemFile(CAPABILITIES[format], { project_id: projectID }, { userID })
  await saveResponse(response, filePath, requireSameAccount)
  return { cancelled: false }
}

/**
 * Builds a file name that also suits Windows: "图/表: 初稿. " becomes "图_表_ 初稿", and "..." becomes
 * empty and falls back to "LaTeX". Array.from splits by code point, so the cut at 100 can't halve
 * a surrogate pair. The byte limit comes second, because 100 Chinese characters take 300 bytes in
 * UTF-8.
 */
function fileNameOf(title: string) {
  const safe = title.replace(/[<>:"/\\|?*\p{Cc}]/gu, "_").replace(/[. ]+$/, "")
  return shortenName(Array.from(safe).slice(0, MAX_NAME_LENGTH).join(""), MAX_NAME_BYTES) || "LaTeX"
}
