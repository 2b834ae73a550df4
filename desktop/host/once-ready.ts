// The modules that refuse, as Electron's do, whatever is asked of them before the app is ready.

import { requireReady } from "#desktop/host/app/program.ts"
import { protocol as protocolOfPages } from "#desktop/host/browser/scheme.ts"
import { netLog as logOfRequests } from "#desktop/host/session/net-log.ts"
import { net as network, session as partitions } from "#desktop/host/session/session.ts"
import { clipboard as systemClipboard } from "#desktop/host/system/clipboard.ts"
import { dialog as dialogs } from "#desktop/host/system/dialog/dialog.ts"
import { screen as displays } from "#desktop/host/window/screen.ts"

export const clipboard = onceReady("clipboard", systemClipboard)
export const dialog = onceReady("dialog", dialogs, "showErrorBox")
export const net = onceReady("net", network)
export const netLog = onceReady("netLog", logOfRequests)
export const protocol = onceReady("protocol", protocolOfPages, "registerSchemesAsPrivileged")
export const screen = onceReady("screen", displays)
export const session = onceReady("session", partitions)

/** `early` names the one member that can be used before. */
function onceReady<Module extends object>(name: string, module: Module, early?: keyof Module): Module {
  return new Proxy(module, {
    get(target, member) {
      if (member !== early) requireReady(`The '${name}' module can't be used before the app 'ready' event`)
      return Reflect.get(target, member)
    }
  })
}
