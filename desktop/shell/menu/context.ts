// The context menu.

import { basename } from "node:path"
import {
  type BrowserWindow,
  clipboard,
  type ContextMenuParams,
  Menu,
  type MenuItemConstructorOptions,
  type WebContents,
  WebContentsView
} from "electron"
import type { NativeTextKey } from "#common/native/bundle.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import { developmentOrigin } from "#desktop/shell/window/page/address.ts"

/** `page` may also be a view that is embedded in the window. */
export function wireContextMenu(window: BrowserWindow, page = window.webContents) {
  page.on("context-menu", (_, params) => {
    // Empty groups must go first, or two separators would follow each other.
    const groups = entryGroups(page, params).filter((group) => group.length > 0)
    // Each group brings a separator in front, and the slice drops the first one: groups of two and
    // one entries give entry, entry, separator, entry.
    const template = groups.flatMap((group) => [{ type: "separator" } as const, ...group]).slice(1)
    if (template.length > 0) showContextMenu(window, page, params, template)
  })
}

/** Without a position, Electron shows the menu at the mouse pointer, even if the user has pressed the menu key. */
export function showContextMenu(
  window: BrowserWindow,
  page: WebContents,
  { menuSourceType, x, y }: ContextMenuParams,
  template: MenuItemConstructorOptions[]
) {
  // Finds nothing if the page is the window's own, and the origin is then zero.
  const view = window.contentView.children.find(
    (child) => child instanceof WebContentsView && child.webContents === page
  )
  const origin = view?.getBounds() ?? { x: 0, y: 0 }
  // The event's position is relative to the page, the menu's to the window. In a view that starts
  // at x 300, a position of 20 becomes 320. For other sources the empty object leaves the place to
  // Electron.
  const position = menuSourceType === "keyboard" ? { x: origin.x + x, y: origin.y + y } : {}
  Menu.buildFromTemplate(template).popup({ window, ...position })
}

function entryGroups(page: WebContents, params: ContextMenuParams) {
  const { isEditable, editFlags, misspelledWord, dictionarySuggestions, x, y } = params
  // The spelling entries are offered only where the text can be changed.
  const isMisspelled = isEditable && misspelledWord !== ""
  const isImage = params.mediaType === "image"
  const copyLink = () => clipboard.writeText(params.linkURL).catch(logFailure("window", "failed to copy a link"))
  // Returns a list of one entry or none, so that callers can spread it. An entry that is shown but
  // not enabled appears greyed out.
  const entry = (isShown: boolean, key: NativeTextKey, click: () => unknown, enabled = true) =>
    isShown ? [{ label: nativeT(key), click, enabled }] : []

  // The order of the groups and entries here is their order in the menu.
  return [
    [
      ...dictionarySuggestions.map((word) => ({ label: word, click: () => page.replaceMisspelling(word) })),
      ...entry(isMisspelled && dictionarySuggestions.length === 0, "desktop.contextMenu.noGuesses", () => {}, false),
      ...entry(isMisspelled, "desktop.contextMenu.learnSpelling", () =>
        page.session.addWordToSpellCheckerDictionary(misspelledWord)
      )
    ],
    [
      ...entry(isEditable || params.selectionText !== "", "desktop.menu.copy", () => page.copy(), editFlags.canCopy),
      ...entry(isEditable, "desktop.menu.cut", () => page.cut(), editFlags.canCut),
      ...entry(isEditable, "desktop.menu.paste", () => page.paste(), editFlags.canPaste),
      ...entry(isEditable, "desktop.contextMenu.pastePlainText", () => page.pasteAndMatchStyle(), editFlags.canPaste),
      ...entry(process.platform !== "darwin", "desktop.menu.selectAll", () => page.selectAll())
    ],
    [
      ...entry(isImage, "desktop.contextMenu.saveImageAs", () => saveImage(page, params)),
      ...entry(isImage, "desktop.contextMenu.copyImage", () => page.copyImageAt(x, y))
    ],
    entry(params.linkURL !== "", "desktop.contextMenu.copyLink", copyLink),
    entry(developmentOrigin() !== undefined, "desktop.contextMenu.inspect", () => page.inspectElement(x, y))
  ]
}

/** Saves an image. Blob and data URLs are saved by the page itself, because only the page can read them. */
function saveImage(page: WebContents, { srcURL, altText }: ContextMenuParams) {
  // The session downloads other addresses, so the page's scripts aren't involved.
  if (!/^(blob|data):/.test(srcURL)) return page.downloadURL(srcURL)
  // Both values come from the page and are put into a script, so they are encoded as JSON: a quote
  // in the text can't end the literal. The base name drops folders, so "a/b.png" is suggested as
  // "b.png".
  const link = JSON.stringify({ href: srcURL, download: basename(altText) })
  // The link is clicked without being added to the document, so the page's content stays
  // unchanged.
  return page.mainFrame
    .executeJavaScript(`Object.assign(document.createElement("a"), ${link}).click()`)
    .catch(logFailure("window", "failed to save a picture"))
}
