// A theme defines a few colours per scheme. All design tokens of the page are derived from them.

export type Mode = "light" | "dark"
export type ColorScheme = Mode | "system"

/** Values by the name of a custom property, without the leading hyphens. */
export type Tokens = Readonly<Record<string, string>>

export interface ThemeFile {
  id: string
  name: string
  light: ThemeVariant
  dark: ThemeVariant
}

/** Has either `seeds` or `palette`. */
export interface ThemeVariant {
  seeds?: Record<BasicColor | "interactive" | "diffAdd" | "diffDelete", string>
  palette?: Record<BasicColor | "ink", string> & Partial<Record<OptionalColor, string>>
  /** Replace the derived classic tokens. */
  overrides?: Tokens
  v2Overrides?: Tokens
}

type BasicColor = "neutral" | "primary" | "success" | "warning" | "error" | "info"
type OptionalColor = "accent" | "interactive" | "diffAdd" | "diffDelete"

export type ThemeColors = Record<BasicColor | "accent" | "interactive", string> &
  Partial<Record<"ink" | "diffAdd" | "diffDelete", string>>

export function getColors({ palette, seeds }: ThemeVariant): ThemeColors {
  if (palette && seeds) throw new Error("Theme variant cannot define both `palette` and `seeds`")
  if (seeds) return { ...seeds, accent: seeds.info }
  if (!palette) throw new Error("Theme variant requires `palette` or `seeds`")
  return { ...palette, accent: palette.accent ?? palette.info, interactive: palette.interactive ?? palette.primary }
}

export const ref = (name: string) => `var(--${name})`

/** Returns the value if it is a colour, and undefined if it is a reference. */
export const getHex = (value: string | undefined) => (value?.startsWith("#") ? value : undefined)

export const themeToCss = (tokens: Tokens) =>
  Object.entries(tokens)
    .map(([name, value]) => `--${name}: ${value};`)
    .join("\n  ")
