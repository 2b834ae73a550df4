// Applies a theme to the page, and caches it for public/theme-preload.js, which colours the page at the next start.

import { writePreference } from "#renderer/kit/preference.ts"
import { DEFAULT_THEME } from "#renderer/kit/theme/catalogue/ids.ts"
import { type Mode, type ThemeFile, themeToCss } from "#renderer/kit/theme/theme.ts"
import { resolveThemeVariant } from "#renderer/kit/theme/tokens/classic.ts"
import { resolvePrefixedTokens } from "#renderer/kit/theme/tokens/v2.ts"

export const STORAGE_KEYS = {
  theme: "kestrune-theme-id",
  scheme: "kestrune-color-scheme",
  light: "kestrune-theme-css-light",
  dark: "kestrune-theme-css-dark"
}

export function applyThemeCss(theme: ThemeFile, mode: Mode) {
  // The default theme is in the style sheet.
  const rule = theme.id === DEFAULT_THEME ? "" : themeRule(":root", theme, mode)
  const background = mode === "dark" ? "#080808" : "#fafafa"
  const root = document.documentElement
  // At the start, the preload script has already done this before the first paint.
  const isShown = root.dataset["theme"] === theme.id && root.dataset["colorScheme"] === mode
  document.getElementById("mq-theme-preload")?.remove()
  const style = ensureThemeStyleElement()
  if (!isShown) {
    // Transitions are off, or colours that fade on hover would change later than the rest of the page.
    style.textContent = `${rule} *, ::before, ::after { transition: none !important }`
    root.dataset["theme"] = theme.id
    root.dataset["colorScheme"] = mode
    root.style.backgroundColor = background
    void root.offsetHeight
  }
  style.textContent = rule
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", background)
}

export const themeRule = (selector: string, theme: ThemeFile, mode: Mode) => `${selector} {
  color-scheme: ${mode};
  --text-mix-blend-mode: ${mode === "dark" ? "plus-lighter" : "multiply"};
  ${declarations(theme, mode)}
}`

/** The default theme is in the style sheet, so it needs no cache. */
export function cacheThemeVariants(theme: ThemeFile) {
  for (const mode of ["light", "dark"] as const)
    writePreference(STORAGE_KEYS[mode], theme.id === DEFAULT_THEME ? undefined : declarations(theme, mode))
}

function declarations(theme: ThemeFile, mode: Mode) {
  const variant = theme[mode]
  const isDark = mode === "dark"
  return themeToCss({ ...resolveThemeVariant(variant, isDark), ...resolvePrefixedTokens(variant, isDark) })
}

const ensureThemeStyleElement = () =>
  document.getElementById("mq-theme") ??
  document.head.appendChild(Object.assign(document.createElement("style"), { id: "mq-theme" }))
