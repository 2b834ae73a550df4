// The widget doesn't support CSS variables, so its colors are read from the page.

import type { ITheme } from "@xterm/xterm"

export const isDark = () => document.documentElement.dataset["colorScheme"] === "dark"

export function getTerminalColors(): ITheme {
  const page = getComputedStyle(document.documentElement)
  const token = (name: string) => page.getPropertyValue(`--${name}`)
  const foreground = token("v2-text-text-base")
  const background = token("v2-background-bg-base")
  const red = token("v2-state-fg-danger")
  const green = token("v2-state-fg-success")
  const yellow = token("v2-state-fg-warning")
  const blue = token("v2-state-fg-info")
  const magenta = token("qv-code-math")
  const cyan = token("qv-code-name")
  return {
    foreground,
    background,
    cursor: foreground,
    cursorAccent: background,
    selectionBackground: `${foreground.slice(0, 7)}${isDark() ? "40" : "33"}`,
    black: isDark() ? token("v2-background-bg-layer-02") : foreground,
    white: token(isDark() ? "v2-text-text-muted" : "v2-background-bg-layer-04"),
    brightBlack: token("v2-text-text-faint"),
    brightWhite: isDark() ? foreground : background,
    red,
    green,
    yellow,
    blue,
    magenta,
    cyan,
    brightRed: red,
    brightGreen: green,
    brightYellow: yellow,
    brightBlue: blue,
    brightMagenta: magenta,
    brightCyan: cyan
  }
}

/** Also calls `onChange` for a theme that is only previewed. */
export function watchTheme(onChange: () => void, signal: AbortSignal) {
  const observer = new MutationObserver(onChange)
  observer.observe(document.documentElement, { attributeFilter: ["data-theme", "data-color-scheme"] })
  signal.addEventListener("abort", () => observer.disconnect())
}
