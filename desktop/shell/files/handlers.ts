/*
 * Answers the bridge calls of a window's page that pick, open and look up files, and reads an
 * image from the clipboard. The three pickers share the set of windows that have a dialog open,
 * and each turns a cancelled dialog into null. Choosing files also registers them under a token,
 * which the page must hand back to read or release them.
 */
import { type BrowserWindow, clipboard } from "electron"
import type { PickerOptions } from "#common/bridge/bridge.ts"
import type { NativeTextKey } from "#common/native/bundle.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { checkAppExists, resolveAppPath } from "#desktop/shell/files/application.ts"
import type { FileDialogs } from "#desktop/shell/files/dialogs.ts"
import { openExternally, openLocalFileURL, openPath, revealPath } from "#desktop/shell/files/open.ts"
import { createPickedFileAuthorizations } from "#desktop/shell/files/picked-files.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

export function fileHandlers(dialogs: FileDialogs) {
  const pickedFiles = createPickedFileAuthorizations()
  // Holds windows weakly, so a closed window needs no cleanup here.
  const windowsWithDialog = new WeakSet<BrowserWindow>()

  /** Ignores a second dialog while one is open, for example after a double click. It counts as cancelled. */
  async function showSingleDialog<Choice>(window: BrowserWindow, show: () => Promise<Choice>) {
    // Nothing is awaited between this check and the add, so two quick calls can't both pass.
    if (windowsWithDialog.has(window)) return undefined
    windowsWithDialog.add(window)
    // Also runs when the dialog rejects. Otherwise the window would stay marked and get no further
    // dialog.
    return show().finally(() => windowsWithDialog.delete(window))
  }

  return {
    async openDirectoryPicker({ window }, options = {}) {
      const choice = await showSingleDialog(window, () =>
        dialogs.showOpenDialog(window, {
          ...dialogOptions(options, "desktop.dialog.chooseFolder"),
          properties: ["openDirectory", "createDirectory", ...selectionProperties(options)]
        })
      )
      if (!choice || choice.canceled) return null
      // The page gets an array only if it asked for several folders, otherwise one path. An empty
      // list becomes null.
      return options.multiple ? choice.filePaths : (choice.filePaths[0] ?? null)
    },
    async openFilePicker({ window }, options = {}) {
      const extensions = [...(options.extensions ?? [])]
      const choice = await showSingleDialog(window, () =>
        dialogs.showOpenDialog(window, {
          ...dialogOptions(options, "desktop.dialog.chooseFile"),
          properties: ["openFile", ...selectionProperties(options)],
          filters: extensions.length > 0 ? [{ name: nativeT("desktop.dialog.files"), extensions }] : []
        })
      )
      // Rejects instead of returning null if the chosen files are too large in total.
      return !choice || choice.canceled ? null : pickedFiles.add(window.id, choice.filePaths)
    },
    async saveFilePicker({ window }, options = {}) {
      const choice = await showSingleDialog(window, () =>
        dialogs.showSaveDialog(window, dialogOptions(options, "desktop.dialog.saveFile"))
      )
      return !choice || choice.canceled ? null : choice.filePath
    },
    // The window's id comes from the call's context, not from the page's arguments, so a token
    // works only in the window that picked the files.
    readPickedFile: ({ window }, token, path) => pickedFiles.read(window.id, token, path),
    releasePickedFiles: ({ window }, token) => pickedFiles.release(window.id, token),

    openExternal: (_, url) => openExternally(url),
    openLocalFile: (_, url) => openLocalFileURL(url),
    openPath: (_, path, application) => openPath(path, application),
    revealPath: (_, path) => revealPath(path),
    resolveAppPath: (_, name) => resolveAppPath(name),
    checkAppExists: (_, name) => checkAppExists(name),

    async readClipboardImage() {
      const item = (await clipboard.read()).find(({ types }) => types.includes("image/png"))
      return item ? { buffer: await (await item.getType("image/png")).arrayBuffer() } : null
    }
  } satisfies Partial<Handlers>
}

/**
 * An absent or empty default path is left out entirely, while an empty title is kept.
 */
const dialogOptions = ({ title, defaultPath }: PickerOptions, defaultTitle: NativeTextKey) => ({
  title: title ?? nativeT(defaultTitle),
  ...(defaultPath && { defaultPath })
})

const selectionProperties = (options: PickerOptions) => (options.multiple ? (["multiSelections"] as const) : [])
