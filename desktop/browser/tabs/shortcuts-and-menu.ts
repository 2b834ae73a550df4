// Keyboard shortcuts and context menu of a tab.

import {
  type BrowserWindow,
  clipboard,
  type ContextMenuParams,
  type Event,
  type Input,
  type MenuItemConstructorOptions,
  type WebContents
} from "electron"
import { webAddress } from "#desktop/browser/address.ts"
import { releaseFromSite } from "#desktop/browser/partition/site.ts"
import { COMMAND_KEYS, type KeyCommand, keyCommand } from "#desktop/browser/tabs/keys.ts"
import type { ResearchTab } from "#desktop/browser/tabs/tab.ts"
import { openExternally } from "#desktop/shell/files/open.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { showContextMenu } from "#desktop/shell/menu/context.ts"

/**
 * What a shortcut or menu item needs from the owner of the tabs, since a single tab can't open or
 * close others.
 */
interface Actions {
  window: BrowserWindow
  open(address: string): void
  /** Closes the active tab. */
  close(): void
  /** Opens a tab, and moves the keyboard focus to the address field. */
  openEmpty(): void
  /** Moves the keyboard focus to the message box. */
  leave(): void
}

const SEPARATOR: MenuItemConstructorOptions = { type: "separator" }
/**
 * Zoom factors, where 1 is the normal size: the range is 50% to 200%, in steps of 10 points.
 */
const ZOOM = { step: 0.1, min: 0.5, max: 2 }

/**
 * Call this once for each tab, when it is created. A second call would add the listeners again,
 * and one key press would then run its command twice.
 */
export function wireShortcutsAndMenu(
  { page, reload }: ResearchTab,
  { window, open, close, openEmpty, leave }: Actions
) {
  const { navigationHistory: history } = page

  // Decides at once whether the key belongs to the app or to the page, but runs the command in a
  // later task.
  function runShortcut(event: Event, input: Input) {
    const command = keyCommand(input)
    // The page gets the key if the command is not available.
    if (!command || (command === "back" && !history.canGoBack()) || (command === "forward" && !history.canGoForward()))
      return
    // Has to happen synchronously, within the event. Otherwise the page would handle the key as
    // well.
    event.preventDefault()
    // Comes before the command runs, the same order as in the window's `navigate`.
    releaseFromSite(page)
    // A page must not be closed within its own event handler.
    setImmediate(() => page.isDestroyed() || COMMANDS[command]())
  }
  // With `keys`, our own host doesn't pause the page for any other key. Electron ignores the property.
  page.on("before-input-event", Object.assign(runShortcut, { keys: COMMAND_KEYS }))
  // The template is built for each click, so it reflects the current link, selection and history.
  page.on("context-menu", (_event, target) => showContextMenu(window, page, target, researchMenu(page, target, open)))

  // Rounding to hundredths keeps floating-point errors from adding up: 1.1 + 0.1 gives
  // 1.2000000000000002, which becomes 1.2. Then the limits apply, so zooming in at 2 gives 2.1 and
  // stays at 2.
  const setZoom = (factor: number) =>
    page.setZoomFactor(Math.min(Math.max(Math.round(factor * 100) / 100, ZOOM.min), ZOOM.max))
  // `runShortcut` can use this although it is declared later, because it reads it only when a key
  // arrives. The `Record` type makes the compiler demand an entry for each command that
  // `keyCommand` can return.
  const COMMANDS: Record<KeyCommand, () => void> = {
    reload,
    "reload-anew": () => page.reloadIgnoringCache(),
    back: () => history.goBack(),
    forward: () => history.goForward(),
    "new-tab": openEmpty,
    "close-tab": close,
    leave,
    "zoom-in": () => setZoom(page.getZoomFactor() + ZOOM.step),
    "zoom-out": () => setZoom(page.getZoomFactor() - ZOOM.step),
    "no-zoom": () => setZoom(1)
  }
}

function researchMenu(page: WebContents, target: ContextMenuParams, openTab: (address: string) => void) {
  // The type is still `string | undefined` inside the click handlers, hence their `link &&`,
  // although the group is shown only for a defined link.
  const link = webAddress(target.linkURL)
  const { navigationHistory: history } = page
  // Returns an empty array for a hidden group, so spreading it adds neither items nor a separator.
  const group = (isShown: boolean, ...items: MenuItemConstructorOptions[]) => (isShown ? [...items, SEPARATOR] : [])
  const copy: MenuItemConstructorOptions = { label: "复制", accelerator: "CmdOrCtrl+C", role: "copy" }

  // Entries for what was clicked come first, those for the whole page last. The reload group is
  // always there, so the menu is never empty.
  return [
    ...group(
      link !== undefined,
      { label: "在新标签页中打开", click: () => link && openTab(link) },
      { label: "在外部默认浏览器中打开", click: () => link && void openExternally(link) },
      { label: "复制链接地址", click: () => copyText(target.linkURL) }
    ),
    ...group(target.hasImageContents && target.srcURL !== "", {
      label: "复制图片地址",
      // Copies the address as the page gave it, without `webAddress`. The group's condition rules
      // out an empty one.
      click: () => copyText(target.srcURL)
    }),
    ...group(target.selectionText !== "", copy),
    ...group(
      target.isEditable,
      { label: "撤销", accelerator: "CmdOrCtrl+Z", role: "undo" },
      { label: "重做", accelerator: "Shift+CmdOrCtrl+Z", role: "redo" },
      SEPARATOR,
      { label: "剪切", accelerator: "CmdOrCtrl+X", role: "cut" },
      copy,
      { label: "粘贴", accelerator: "CmdOrCtrl+V", role: "paste" },
      { label: "全选", accelerator: "CmdOrCtrl+A", role: "selectAll" }
    ),
    ...group(
      true,
      { label: "重新加载", accelerator: "CmdOrCtrl+R", click: () => page.reload() },
      { label: "强制重新加载", accelerator: "Shift+CmdOrCtrl+R", click: () => page.reloadIgnoringCache() }
    ),
    ...(history.canGoBack() ? [{ label: "后退", accelerator: "CmdOrCtrl+[", click: () => history.goBack() }] : []),
    ...(history.canGoForward() ? [{ label: "前进", accelerator: "CmdOrCtrl+]", click: () => history.goForward() }] : [])
  ]
}

const copyText = (text: string) =>
  void clipboard.writeText(text).catch(logFailure("research-browser", "failed to copy an address"))
