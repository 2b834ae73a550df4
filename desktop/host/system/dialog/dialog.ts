import { randomUUID } from "node:crypto"
import { browser } from "#desktop/host/browser/browser.ts"
import { DestroyedError, logFailure } from "#desktop/host/failure.ts"
import { hasDisplay } from "#desktop/host/machine.ts"
import { askForPath, askForPaths } from "#desktop/host/system/dialog/files.ts"
import { texts } from "#desktop/host/system/dialog/texts.ts"
import { Frame } from "#desktop/host/window/frame.ts"
import { BrowserWindow } from "#desktop/host/window/window.ts"

type Arguments<Options> = [Options] | [BrowserWindow | undefined, Options]

const errorBoxes = new Set<Promise<unknown>>()

export const dialog = {
  async showMessageBox(...args: Arguments<Electron.MessageBoxOptions>): Promise<Electron.MessageBoxReturnValue> {
    const { buttons = [], cancelId = guessCancel(buttons) } = args.length === 1 ? args[0] : args[1]
    const answer = await showInWindow(args, (frame, options) => {
      const box = randomUUID()
      options.signal?.addEventListener("abort", () => frame.send("dismiss", box))
      return frame.call("message", box, {
        message: options.message,
        detail: options.detail ?? "",
        buttons: buttons.length > 0 ? buttons : [texts[frame.language].ok],
        defaultId: options.defaultId ?? 0,
        cancelId,
        warning: options.type === "warning" || options.type === "error",
        ...(options.checkboxLabel && {
          checkbox: { label: options.checkboxLabel, checked: options.checkboxChecked ?? false }
        })
      })
    })
    return { response: answer?.response ?? cancelId, checkboxChecked: answer?.checked ?? false }
  },

  async showOpenDialog(...args: Arguments<Electron.OpenDialogOptions>): Promise<Electron.OpenDialogReturnValue> {
    const filePaths = (await showInWindow(args, askForPaths)) ?? []
    return { canceled: filePaths.length === 0, filePaths }
  },

  async showSaveDialog(...args: Arguments<Electron.SaveDialogOptions>): Promise<Electron.SaveDialogReturnValue> {
    const filePath = (await showInWindow(args, askForPath)) ?? ""
    return { canceled: filePath === "", filePath }
  },

  /** Electron blocks until the dialog is closed. That isn't possible here, so the app's exit waits for it instead. */
  showErrorBox(message: string, detail: string): void {
    console.error(`${message}\n${detail}`)
    if (browser.running && hasDisplay())
      errorBoxes.add(dialog.showMessageBox({ type: "error", message, detail }).catch(logFailure("show an error")))
  }
}

export function waitForErrorBoxes(): Promise<unknown> {
  return Promise.all(errorBoxes)
}

/** Returns undefined if the window is closed while the dialog is open. */
async function showInWindow<Options, Answer>(
  args: Arguments<Options>,
  show: (frame: Frame, options: Options) => Promise<Answer>
) {
  const [parent, options] = args.length === 1 ? [undefined, args[0]] : args
  const window = parent ?? BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0]
  try {
    return await (window ? show(await window.framePage(), options) : Frame.withAny((frame) => show(frame, options)))
  } catch (error) {
    if (error instanceof DestroyedError) return undefined
    throw error
  }
}

function guessCancel(buttons: string[]): number {
  return Math.max(
    0,
    buttons.findIndex((label) => /^(cancel|no)$/i.test(label))
  )
}
