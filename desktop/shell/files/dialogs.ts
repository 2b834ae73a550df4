// Shows the system's file dialogs in the folder of the user's last choice. Electron would always begin in the downloads.

import { stat } from "node:fs/promises"
import { dirname, isAbsolute, resolve } from "node:path"
import { type BrowserWindow, dialog, type OpenDialogOptions, type SaveDialogOptions, type Session } from "electron"
import { nativeT } from "#desktop/shell/native-text.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"

export type FileDialogs = ReturnType<typeof createFileDialogs>

const FOLDER_KEY = "lastChosenFolder"
/** A network drive that can't be reached must not delay the dialog. */
const FOLDER_TIMEOUT_MS = 1000

/** On Linux, the dialog may otherwise replace an existing file without asking. */
const overwriteOptions = { properties: ["showOverwriteConfirmation"] } satisfies SaveDialogOptions

export function createFileDialogs(settings: Store) {
  /** Completes a path that is missing or only a file name. Drops one in a folder that can't be reached. */
  async function withDefaultFolder<Options extends { defaultPath?: string }>(options: Options): Promise<Options> {
    const { defaultPath = "" } = options
    const folder = isAbsolute(defaultPath) ? dirname(defaultPath) : settings.get(FOLDER_KEY)
    if (typeof folder !== "string") return options
    const exists = await resolvesWithin(FOLDER_TIMEOUT_MS, stat(folder)).catch(() => false)
    if (exists) return { ...options, defaultPath: resolve(folder, defaultPath) }
    return isAbsolute(defaultPath) ? { ...options, defaultPath: "" } : options
  }

  /** After the choice of a folder, the next dialog shows those beside it. */
  const rememberFolder = (path: string | undefined) => path && settings.set(FOLDER_KEY, dirname(path))

  return {
    async showOpenDialog(window: BrowserWindow, options: OpenDialogOptions) {
      const choice = await dialog.showOpenDialog(window, await withDefaultFolder(options))
      rememberFolder(choice.filePaths[0])
      return choice
    },
    async showSaveDialog(window: BrowserWindow, options: SaveDialogOptions) {
      const title = nativeT("desktop.dialog.saveFile")
      const choice = await dialog.showSaveDialog(
        window,
        await withDefaultFolder({ ...overwriteOptions, title, ...options })
      )
      rememberFolder(choice.filePath)
      return choice
    }
  }
}

/** Electron itself remembers the folder of a download. Without a title, the dialog would show the address of the file. */
export const confirmDownloadOverwrites = (session: Session) =>
  session.on("will-download", (_event, item) =>
    item.setSaveDialogOptions({ ...overwriteOptions, title: nativeT("desktop.dialog.saveFile") })
  )
