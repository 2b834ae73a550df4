import type { SaveDialogOptions, Session } from "electron"
import { nativeT } from "#desktop/shell/native-text.ts"

/** On Linux, the dialog may otherwise replace an existing file without asking. */
const askToReplace = { properties: ["showOverwriteConfirmation"] } satisfies SaveDialogOptions

export const saveDialogOptions = (options: SaveDialogOptions): SaveDialogOptions => ({
  ...askToReplace,
  title: nativeT("desktop.dialog.saveFile"),
  ...options
})

export const askBeforeDownloadsReplace = (session: Session) =>
  session.on("will-download", (_event, item) => item.setSaveDialogOptions(askToReplace))
