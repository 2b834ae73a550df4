// The application menu: a native menu bar on macOS, a drop-down menu in the title bar on Windows and Linux.

import type { NativeTextKey } from "#common/native/bundle.ts"

export type DesktopMenuAction =
  | `app.${"checkForUpdates" | "relaunch" | "quit"}`
  | `window.${"new" | "close" | "minimize" | "toggleMaximize"}`
  | `view.${"reload" | "toggleDevTools" | "resetZoom" | "zoomIn" | "zoomOut" | "toggleFullscreen"}`
  | `edit.${"undo" | "redo" | "cut" | "copy" | "paste" | "delete" | "selectAll"}`

/** "windows" means the menu in the page, which Linux uses too. */
type DesktopMenuPlatform = "macos" | "windows"
type LabelKey = Extract<NativeTextKey, `desktop.menu.${string}`>

interface Visible {
  /** If absent, the item is shown on both platforms. */
  only?: DesktopMenuPlatform
}

export interface DesktopMenuItem extends Visible {
  type?: "item"
  labelKey?: LabelKey
  /** The id of a command in the page. */
  command?: string
  action?: DesktopMenuAction
  href?: string
  /** In the native menu, the role replaces the action. */
  role?: "about" | "hide" | "hideOthers" | "unhide" | "togglefullscreen" | EditRole
  accelerator?: Partial<Record<DesktopMenuPlatform, string>>
  enabled?: "updater"
}
type EditRole = "undo" | "redo" | "cut" | "copy" | "paste" | "delete" | "selectAll"

export type DesktopMenuEntry = DesktopMenuItem | ({ type: "separator" } & Visible)

interface DesktopMenu extends Visible {
  labelKey: LabelKey
  role?: "windowMenu"
  items: readonly DesktopMenuEntry[]
}

export const desktopMenuVisible = (entry: Visible, platform: DesktopMenuPlatform) =>
  (entry.only ?? platform) === platform

const separator = { type: "separator" } as const
const checkForUpdates: DesktopMenuItem = {
  labelKey: "desktop.menu.checkForUpdates",
  action: "app.checkForUpdates",
  enabled: "updater"
}
const acceleratorOf = (key: string) => ({ macos: `Cmd+${key}`, windows: `Ctrl+${key}` })
const editItem = (role: EditRole, accelerator: DesktopMenuItem["accelerator"] = {}): DesktopMenuItem => ({
  labelKey: `desktop.menu.${role}`,
  action: `edit.${role}`,
  role,
  accelerator
})

/** The menu of macOS is also there without a window. These commands then open one. */
export const COMMANDS_WITHOUT_WINDOW: readonly string[] = ["settings.open", "tab.new"]

export const DESKTOP_MENU: readonly DesktopMenu[] = [
  {
    labelKey: "desktop.menu.app",
    only: "macos",
    items: [
      { labelKey: "desktop.menu.about", role: "about" },
      checkForUpdates,
      { labelKey: "desktop.menu.settings", command: "settings.open", accelerator: { macos: "Cmd+," } },
      { labelKey: "desktop.menu.restart", action: "app.relaunch" },
      separator,
      { labelKey: "desktop.menu.hide", role: "hide" },
      { labelKey: "desktop.menu.hideOthers", role: "hideOthers" },
      { labelKey: "desktop.menu.showAll", role: "unhide" },
      separator,
      { labelKey: "desktop.menu.quit", action: "app.quit", accelerator: { macos: "Cmd+Q" } }
    ]
  },
  {
    labelKey: "desktop.menu.file",
    items: [
      { labelKey: "desktop.menu.newSession", command: "tab.new", accelerator: { macos: "Cmd+T" } },
      { labelKey: "desktop.menu.newWindow", action: "window.new", accelerator: { macos: "Cmd+Shift+N" } },
      { labelKey: "desktop.menu.reopenTab", command: "tab.reopenClosed", accelerator: { macos: "Cmd+Shift+T" } },
      separator,
      { labelKey: "desktop.menu.settings", command: "settings.open", only: "windows" },
      { ...separator, only: "windows" },
      { labelKey: "desktop.menu.closeTab", command: "tab.close", accelerator: { macos: "Cmd+W" } },
      { labelKey: "desktop.menu.closeWindow", action: "window.close", accelerator: { macos: "Cmd+Shift+W" } }
    ]
  },
  {
    labelKey: "desktop.menu.edit",
    items: [
      editItem("undo", acceleratorOf("Z")),
      editItem("redo", acceleratorOf("Shift+Z")),
      separator,
      editItem("cut", acceleratorOf("X")),
      editItem("copy", acceleratorOf("C")),
      editItem("paste", acceleratorOf("V")),
      editItem("delete"),
      editItem("selectAll", acceleratorOf("A"))
    ]
  },
  {
    labelKey: "desktop.menu.view",
    items: [
      { labelKey: "desktop.menu.back", command: "common.goBack", accelerator: { macos: "Cmd+[" } },
      { labelKey: "desktop.menu.forward", command: "common.goForward", accelerator: { macos: "Cmd+]" } },
      separator,
      { labelKey: "desktop.menu.actualSize", action: "view.resetZoom", accelerator: acceleratorOf("0") },
      { labelKey: "desktop.menu.zoomIn", action: "view.zoomIn", accelerator: acceleratorOf("=") },
      { labelKey: "desktop.menu.zoomOut", action: "view.zoomOut", accelerator: acceleratorOf("-") },
      { labelKey: "desktop.menu.fullscreen", action: "view.toggleFullscreen", role: "togglefullscreen" },
      separator,
      { labelKey: "desktop.menu.reload", action: "view.reload" },
      { labelKey: "desktop.menu.devTools", action: "view.toggleDevTools", accelerator: { macos: "Cmd+Alt+I" } }
    ]
  },
  { labelKey: "desktop.menu.window", only: "macos", role: "windowMenu", items: [] },
  {
    labelKey: "desktop.menu.window",
    only: "windows",
    items: [
      { labelKey: "desktop.menu.minimize", action: "window.minimize" },
      { labelKey: "desktop.menu.maximize", action: "window.toggleMaximize" }
    ]
  },
  {
    labelKey: "desktop.menu.help",
    items: [
      { ...checkForUpdates, only: "windows" },
      { labelKey: "desktop.menu.exportLogs", command: "logs.export" },
      { labelKey: "desktop.menu.restart", action: "app.relaunch", only: "windows" }
    ]
  }
]
