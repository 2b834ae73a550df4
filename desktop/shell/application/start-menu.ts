import { existsSync } from "node:fs"
import { join } from "node:path"
import { app, shell } from "electron"
import { removeSync } from "#common/node/file-in-use.ts"
import { write } from "#desktop/shell/log/log.ts"

const ID = "Quorvel"
/** Windows uses this id when a notification is clicked, so it must never change. */
const NOTIFICATION_CLASS = "{0F6B7E5B-6C1D-4C55-9E0B-3D1F2A7C9B48}"

/** Windows shows notifications only for programs in the start menu. An installer adds the entry itself. */
export function addToStartMenu() {
  if (process.platform !== "win32" || app.isPackaged || !process.versions["electron"]) return
  app.setAppUserModelId(ID)
  app.setToastActivatorCLSID(NOTIFICATION_CLASS)
  const menu = join(app.getPath("appData"), "Microsoft/Windows/Start Menu/Programs")
  const entry = join(menu, `${ID}.lnk`)
  const isAdded = shell.writeShortcutLink(entry, {
    target: process.execPath,
    args: `"${app.getAppPath()}"`,
    cwd: app.getAppPath(),
    appUserModelId: ID,
    toastActivatorClsid: NOTIFICATION_CLASS
  })
  if (!isAdded) write("main", "no entry in the start menu, so no notifications", { entry }, "warn")
  app.once("quit", () => removeElectronEntry(join(menu, "Electron.lnk")))
}

/** Electron adds this entry at the first notification. It opens a page about Electron, and not the app. */
function removeElectronEntry(entry: string) {
  try {
    if (existsSync(entry) && shell.readShortcutLink(entry).appUserModelId === ID) removeSync(entry)
  } catch (error) {
    write("main", "failed to remove Electron's entry in the start menu", { entry, error }, "warn")
  }
}
