// The menu of the right mouse button on a page of the web.

import { clipboard, type ContextMenuParams, type MenuItemConstructorOptions, type WebContents } from "electron"
import { webAddress } from "#desktop/browser/address.ts"
import { openOutside } from "#desktop/shell/files/open.ts"
import { logFailure } from "#desktop/shell/log/log.ts"

const SEPARATOR: MenuItemConstructorOptions = { type: "separator" }

/**
 * Builds the template from what was under the pointer. `followUser` calls it anew for each right
 * click, so the entries for back and forward match the history at that moment.
 */
export function researchMenu(page: WebContents, place: ContextMenuParams, openTab: (address: string) => void) {
  // Undefined hides the whole link group. The two items that open the link use this checked
  // address, while copying takes `linkURL` as the page gave it.
  const link = webAddress(place.linkURL)
  const { navigationHistory: history } = page
  // A group brings its own separator, so a hidden one leaves no stray line. With just a selection,
  // the menu starts with copy, a separator, then the two reload items.
  const group = (isShown: boolean, ...items: MenuItemConstructorOptions[]) => (isShown ? [...items, SEPARATOR] : [])
  // Shared by the selection group and the editing group.
  const copy: MenuItemConstructorOptions = { label: "复制", accelerator: "CmdOrCtrl+C", role: "copy" }

  return [
    ...group(
      link !== undefined,
      { label: "在新标签页中打开", click: () => link && openTab(link) },
      { label: "在外部默认浏览器中打开", click: () => link && void openOutside(link) },
      { label: "复制链接地址", click: () => copyText(place.linkURL) }
    ),
    ...group(place.hasImageContents && place.srcURL !== "", {
      label: "复制图片地址",
      click: () => copyText(place.srcURL)
    }),
    ...group(place.selectionText !== "", copy),
    ...group(
      place.isEditable,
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

/**
 * The click handler doesn't wait for the clipboard. A rejected write ends up in the log instead of
 * as an unhandled rejection.
 */
const copyText = (text: string) =>
  void clipboard.writeText(text).catch(logFailure("research-browser", "failed to copy an address"))
