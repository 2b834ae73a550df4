import { join } from "node:path"
import { app, shell } from "electron"
import { write } from "#desktop/shell/log/log.ts"

const ID = "Quorvel"
/** Windows looks for it when a notification is clicked, so it must be the same in every run. */
const NOTIFICATION_CLASS = "{0F6B7E5B-6C1D-4C55-9E0B-3D1F2A7C9B48}"

/** Windows shows only the notifications of programs in the start menu. An installer adds its own entry. */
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
