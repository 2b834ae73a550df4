import { join } from "node:path"
import { app, shell } from "electron"
import { write } from "#desktop/shell/log/log.ts"

const ID = "Quorvel"
/** Windows uses this id when a notification is clicked, so it must never change. */
const NOTIFICATION_CLASS = "{0F6B7E5B-6C1D-4C55-9E0B-3D1F2A7C9B48}"

/** Windows shows notifications only for programs in the start menu. An installer adds the entry itself. */
export function addToStartMenu() {
  if (process.platform !== "win32" || app.isPackaged || !process.versions["electron"]) return
  app.setAppUserModelId(ID)
  app.setToastActivatorCLSID(NOTIFICATION_CLASS)
  const entry = join(app.getPath("appData"), "Microsoft/Windows/Start Menu/Programs", `${ID}.lnk`)
  const isAdded = shell.writeShortcutLink(entry, {
    target: process.execPath,
    args: `"${app.getAppPath()}"`,
    cwd: app.getAppPath(),
    appUserModelId: ID,
    toastActivatorClsid: NOTIFICATION_CLASS
  })
  if (!isAdded) write("main", "no entry in the start menu, so no notifications", { entry }, "warn")
}
