// The menu bar of macOS.

import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron"
import {
  COMMANDS_WITHOUT_WINDOW,
  DESKTOP_MENU,
  type DesktopMenuEntry,
  type DesktopMenuItem,
  desktopMenuVisible
} from "#common/native/desktop-menu.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import { openExternally } from "#desktop/shell/files/open.ts"
import { type ApplicationActions, runDesktopMenuAction } from "#desktop/shell/menu/action.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import { UPDATER_ENABLED } from "#desktop/shell/update/updater.ts"

/** Commands for windows whose pages are still loading. */
const waitingCommands = new WeakMap<BrowserWindow, string>()

/** Creates the menu, and recreates it when the language changes. */
export function createMenu(currentWindow: () => BrowserWindow | undefined, application: ApplicationActions) {
  // On other systems, the page draws the menu. Electron's default menu is removed, because its Ctrl+W would close the
  // window.
  if (process.platform !== "darwin") return Menu.setApplicationMenu(null)

  // Runs on a click and looks up the window at that moment, so the menu follows whichever window
  // is current. The three parts of an item are checked independently: a command goes to a page, an
  // action runs in this process, and a link opens outside the app.
  function run({ command, action, href }: DesktopMenuItem) {
    const window = currentWindow()
    if (command && window) pushEvent(window, "onMenuCommand", command)
    else if (command && COMMANDS_WITHOUT_WINDOW.includes(command)) {
      // The new window's page can't receive the event yet, so the command is parked under its
      // window until `runWaitingCommand` fetches it. Without a window, a command that is not in
      // the list does nothing.
      waitingCommands.set(application.newWindow(), command)
    }
    if (action) runDesktopMenuAction(window, action, application)
    if (href) void openExternally(href)
  }
  // An entry with a role gets no submenu from here, because Electron supplies the items of a role
  // itself.
  const template = DESKTOP_MENU.filter(isVisibleOnMacos).map(({ labelKey, role, items }) => ({
    label: nativeT(labelKey),
    ...(role ? { role } : { submenu: items.filter(isVisibleOnMacos).map((entry) => nativeItem(entry, run)) })
  }))
  Menu.setApplicationMenu(Menu.buildFromTemplate(template))
}

/**
 * Deletes the entry before sending, so a second call for the same window, such as after a reload,
 * sends nothing.
 */
export function runWaitingCommand(window: BrowserWindow) {
  const command = waitingCommands.get(window)
  waitingCommands.delete(window)
  if (command) pushEvent(window, "onMenuCommand", command)
}

const isVisibleOnMacos = (entry: Parameters<typeof desktopMenuVisible>[0]) => desktopMenuVisible(entry, "macos")

function nativeItem(entry: DesktopMenuEntry, run: (item: DesktopMenuItem) => void): MenuItemConstructorOptions {
  if (entry.type === "separator") return { type: "separator" }
  // Without a label key this is undefined, and spreading undefined adds no property, so an item
  // with a role keeps Electron's own label.
  const label = entry.labelKey && { label: nativeT(entry.labelKey) }
  if (entry.role) return { ...label, role: entry.role }
  return {
    ...label,
    ...(entry.accelerator?.macos && { accelerator: entry.accelerator.macos }),
    enabled: entry.enabled !== "updater" || UPDATER_ENABLED,
    click: () => run(entry)
  }
}
