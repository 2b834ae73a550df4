// Replaces the "electron" module when the program runs on plain Node with an installed Chromium.

import { requireReady } from "#desktop/host/app/program.ts"
import { protocol as protocolOfPages } from "#desktop/host/browser/scheme.ts"
import { netLog as logOfRequests } from "#desktop/host/session/net-log.ts"
import { net as network, session as partitions } from "#desktop/host/session/session.ts"
import { clipboard as systemClipboard } from "#desktop/host/system/clipboard.ts"
import { dialog as dialogs } from "#desktop/host/system/dialog/dialog.ts"
import { screen as displays } from "#desktop/host/window/screen.ts"

export { app } from "#desktop/host/app/app.ts"
export { utilityProcess } from "#desktop/host/app/utility.ts"
export { webContents } from "#desktop/host/contents/contents.ts"
export { ipcMain } from "#desktop/host/contents/ipc.ts"
export { ClipboardItem } from "#desktop/host/system/clipboard.ts"
export { crashReporter } from "#desktop/host/system/crash-reporter.ts"
export { nativeImage } from "#desktop/host/system/image.ts"
export { Menu, MenuItem } from "#desktop/host/system/menu.ts"
export { Notification } from "#desktop/host/system/notification.ts"
export { powerMonitor } from "#desktop/host/system/power.ts"
export { safeStorage } from "#desktop/host/system/safe-storage.ts"
export { shell } from "#desktop/host/system/shell.ts"
export { nativeTheme } from "#desktop/host/window/theme.ts"
export { View, WebContentsView } from "#desktop/host/window/view.ts"
export { BrowserWindow as BaseWindow, BrowserWindow } from "#desktop/host/window/window.ts"

const clipboard = guardUntilReady("clipboard", systemClipboard)
const dialog = guardUntilReady("dialog", dialogs, "showErrorBox")
const net = guardUntilReady("net", network)
const netLog = guardUntilReady("netLog", logOfRequests)
const protocol = guardUntilReady("protocol", protocolOfPages, "registerSchemesAsPrivileged")
const screen = guardUntilReady("screen", displays)
const session = guardUntilReady("session", partitions)
export { clipboard, dialog, net, netLog, protocol, screen, session }

/**
 * Wraps a module that can't be used before the app is ready. It throws the same error as Electron's.
 * `earlyMember` can be used before.
 */
function guardUntilReady<Module extends object>(name: string, module: Module, earlyMember?: keyof Module): Module {
  return new Proxy(module, {
    get(target, member) {
      if (member !== earlyMember) requireReady(`The '${name}' module can't be used before the app 'ready' event`)
      return Reflect.get(target, member)
    }
  })
}
