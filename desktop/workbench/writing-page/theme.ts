// Keeps the writing product's pages in the colours of the window that shows them.

import type { BrowserWindow, WebContents } from "electron"
import { logFailure } from "#desktop/shell/log/log.ts"
import type { ColorMode } from "#desktop/workbench/injected/contract.ts"
import { injectedCode } from "#desktop/workbench/view/inject.ts"

interface WindowTheme {
  mode?: ColorMode
  /** With the product's address: a page may pass through others. */
  pages: Map<WebContents, string>
}

const themes = new WeakMap<BrowserWindow, WindowTheme>()

export function setWritingTheme(window: BrowserWindow, mode: ColorMode) {
  const theme = themeOf(window)
  if (theme.mode === mode) return
  theme.mode = mode
  for (const page of theme.pages.keys()) apply(theme, page)
}

/** For as long as the page lives. */
export function registerWritingThemeView(window: BrowserWindow, page: WebContents, writingURL: string) {
  const theme = themeOf(window)
  if (theme.pages.has(page)) return
  theme.pages.set(page, writingURL)
  page.on("dom-ready", () => apply(theme, page))
  page.once("destroyed", () => theme.pages.delete(page))
  apply(theme, page)
}

function apply({ mode, pages }: WindowTheme, page: WebContents) {
  const origin = new URL(pages.get(page) ?? "").origin
  if (!mode || page.isDestroyed() || URL.parse(page.getURL())?.origin !== origin) return
  // It may have gone elsewhere by the time the script runs.
  const script = `location.origin === ${JSON.stringify(origin)} && ${injectedCode("writing-theme", mode)}`
  page.mainFrame.executeJavaScript(script).catch(logFailure("view", "failed to set a writing page's colours"))
}

function themeOf(window: BrowserWindow) {
  const theme: WindowTheme = themes.get(window) ?? { pages: new Map() }
  themes.set(window, theme)
  return theme
}
