import { randomUUID } from "node:crypto"
import { EventEmitter } from "node:events"
import { webContents } from "#desktop/host/contents/contents.ts"
import { createEvent } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import type { MenuRow } from "#desktop/host/page/contract.ts"
import { type Texts, texts } from "#desktop/host/system/dialog/texts.ts"
import { BrowserWindow } from "#desktop/host/window/window.ts"

type Options = Omit<Electron.MenuItemConstructorOptions, "click" | "submenu"> & {
  click?: (item: MenuItem, window: BrowserWindow, event: object) => void
  submenu?: Menu | Options[]
}
type PopupOptions = Omit<Electron.PopupOptions, "window"> & { window?: BrowserWindow }

const editRoles = ["undo", "redo", "cut", "copy", "paste", "pasteAndMatchStyle", "delete", "selectAll"] as const

export class MenuItem {
  id: string | undefined
  label: string
  enabled: boolean
  visible: boolean
  checked: boolean
  readonly submenu: Menu | undefined
  readonly #options: Options

  constructor(options: Options) {
    const { id, label = "", enabled = true, visible = true, checked = false, submenu } = options
    this.id = id
    this.label = label
    this.enabled = enabled
    this.visible = visible
    this.checked = checked
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : submenu
    this.#options = options
  }

  get type() {
    return this.#options.type ?? (this.submenu ? "submenu" : "normal")
  }

  toRow(words: Texts): MenuRow {
    const role = this.#editRole
    const keys = (this.#options.accelerator ?? "").replace(
      /CmdOrCtrl|CommandOrControl/,
      process.platform === "darwin" ? "⌘" : "Ctrl"
    )
    const { enabled, checked, submenu } = this
    const rows = submenu?.visibleItems().map((item) => item.toRow(words))
    return {
      label: this.label || (role ? words[role] : ""),
      keys,
      enabled,
      checked,
      separator: this.type === "separator",
      ...(rows && { rows })
    }
  }

  choose(window: BrowserWindow) {
    const role = this.#editRole
    if (this.type === "checkbox") this.checked = !this.checked
    if (role) (webContents.getFocusedWebContents() ?? window.webContents)[role]()
    else this.#options.click?.(this, window, {})
  }

  get #editRole() {
    return editRoles.find((role) => role === this.#options.role)
  }
}

export class Menu extends EventEmitter {
  readonly items: MenuItem[] = []
  #dismiss: (() => void) | undefined

  /** The browser's window has no menu bar. */
  static setApplicationMenu() {}

  static buildFromTemplate(template: (Options | MenuItem)[]): Menu {
    const menu = new Menu()
    for (const item of template) menu.append(item instanceof MenuItem ? item : new MenuItem(item))
    return menu
  }

  append(item: MenuItem) {
    this.items.push(item)
  }

  popup(options: PopupOptions = {}) {
    const window = options.window ?? BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0]
    if (!window) throw new Error("Cannot open Menu without a BaseWindow present")
    this.#show(window, options).catch(logFailure("show a menu"))
  }

  closePopup() {
    this.#dismiss?.()
  }

  /** Returns the visible items, without separators at the ends or next to each other. */
  visibleItems(): MenuItem[] {
    const visible = this.items.filter((item) => item.visible)
    const isEntry = (item?: MenuItem) => item !== undefined && item.type !== "separator"
    return visible.filter(
      (item, at) => isEntry(item) || (isEntry(visible[at + 1]) && visible.slice(0, at).some(isEntry))
    )
  }

  async #show(window: BrowserWindow, { x, y, callback }: PopupOptions) {
    const frame = await window.framePage()
    const box = randomUUID()
    this.#dismiss = () => frame.send("dismiss", box)
    this.emit("menu-will-show", createEvent())
    let items = this.visibleItems()
    const rows = items.map((item) => item.toRow(texts[frame.language]))
    const chosenIndexes =
      rows.length === 0 ? [] : await frame.call("menu", box, rows, { x: x ?? frame.pointer.x, y: y ?? frame.pointer.y })
    this.emit("menu-will-close", createEvent())
    let chosen: MenuItem | undefined
    for (const index of chosenIndexes) {
      chosen = items[index]
      items = chosen?.submenu?.visibleItems() ?? []
    }
    chosen?.choose(window)
    callback?.()
  }
}
