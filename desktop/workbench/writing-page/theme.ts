// Applies the colours of a window to its pages of the writing product.

import type { BrowserWindow, WebContents } from "electron"
import { logFailure } from "#desktop/shell/log/log.ts"
import type { ColorMode } from "#desktop/workbench/injected/contract.ts"
import { injectedCode } from "#desktop/workbench/view/inject.ts"

interface WindowTheme {
  mode?: ColorMode
  /** The pages with the product's address. They are skipped while they show another site. */
  pages: Map<WebContents, string>
}

const themes = new WeakMap<BrowserWindow, WindowTheme>()

export function setWritingTheme(window: BrowserWindow, mode: ColorMode) {
  const theme = themeOf(window)
  if (theme.mode === mode) return
  theme.mode = mode
  for (const page of theme.pages.keys()) applyTheme(theme, page)
}

/** Applies the colours to the page until it is closed. */
export function registerWritingThemeView(window: BrowserWindow, page: WebContents, writingURL: string) {
  const theme = themeOf(window)
  if (theme.pages.has(page)) return
  theme.pages.set(page, writingURL)
  page.on("dom-ready", () => applyTheme(theme, page))
  page.once("destroyed", () => theme.pages.delete(page))
  applyTheme(theme, page)
}

function applyTheme({ mode, pages }: WindowTheme, page: WebContents) {
  const origin = new URL(pages.get(page) ?? "").origin
  if (!mode || page.isDestroyed() || URL.parse(page.getURL())?.origin !== origin) return
  // The script checks the origin again, because the page may navigate before it runs.
  const script = `location.origin === ${JSON.stringify(origin)} && ${injectedCode("writing-theme", mode)}`
  page.mainFrame.executeJavaScript(script).catch(logFailure("view", "failed to set a writing page's colours"))
}

function themeOf(window: BrowserWindow) {
  const theme: WindowTheme = themes.get(window) ?? { pages: new Map() }
  themes.set(window, theme)
  return theme
}
