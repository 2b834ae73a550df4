// The tokens without a prefix. Most are aliases of a "v2-" token, so that related things look the same everywhere.

import { hexToOklch, hue } from "#renderer/kit/theme/oklch.ts"
import { getColors, ref, type ThemeColors, type ThemeVariant, type Tokens } from "#renderer/kit/theme/theme.ts"
import { generateNeutralAlphaScale, generateNeutralScale, generateScale } from "#renderer/kit/theme/tokens/scales.ts"

/**
 * Derives the literal colours from two neutral scales and one scale per role, then adds the
 * aliases. Aliases and shadows are `var()` references, mostly to tokens from
 * `resolvePrefixedTokens`, so the page needs both maps. `focus-ring` is in neither of them and has
 * to be defined elsewhere.
 */
export function resolveThemeVariant(variant: ThemeVariant, isDark: boolean): Tokens {
  // Throws if the variant has both a palette and seeds, or neither, before anything is derived.
  const colors = getColors(variant)
  // Seeds have no ink, so their neutral scale comes from fixed lightness steps instead of a mix of
  // background and ink.
  const neutral = generateNeutralScale(colors.neutral, isDark, colors.ink)
  const alpha = generateNeutralAlphaScale(neutral, isDark)
  const scale = (seed: string) => generateScale(seed, isDark)
  const borderShadow = (token: string) => `0 0 0 1px ${ref(token)}`
  // Turns the table round: `"v2-text-text-muted": ["text-base"]` becomes the pair `text-base` and
  // `var(--v2-text-text-muted)`.
  const aliases = Object.entries(aliasesByToken).flatMap(([token, names]) => names.map((name) => [name, ref(token)]))
  // Later entries win, so the overrides of the variant must stay last. In the neutral scale, index
  // 0 is the background and index 11 the strongest ink.
  return {
    // A terminal paints these two on a canvas, so they must be colours instead of references.
    "background-stronger": neutral[0],
    "text-stronger": neutral[11],
    "surface-weak": alpha[1],
    "surface-disabled": alpha[2],
    "surface-warning-strong": scale(colors.warning)[8],
    "border-disabled": alpha[3],
    "border-weak-selected": scale(colors.interactive)[5],
    "icon-weaker": alpha[5],
    "icon-disabled": alpha[6],
    "icon-strong-disabled": alpha[7],
    "text-diff-add-base": scale(colors.diffAdd ?? colors.success)[10],
    "text-diff-delete-base": scale(colors.diffDelete ?? colors.error)[10],
    "icon-diff-modified-base":
      variant.palette && isWarningDistinct(colors) ? scale(colors.warning)[10] : isDark ? "#ffba92" : "#FF8C00",
    "shadow-xxs-border": borderShadow("border-weaker-base"),
    "shadow-xs-border": `${borderShadow("border-base")}, ${ref("shadow-xs")}`,
    "shadow-xs-border-base": `${borderShadow("border-weak-base")}, ${ref("shadow-xs")}`,
    "shadow-xs-border-focus": `${borderShadow("border-focus")}, ${ref("focus-ring")}`,
    "shadow-xs-border-select": borderShadow("border-selected"),
    ...Object.fromEntries(aliases),
    ...variant.overrides
  }
}

/** Whether a changed file, in the warning colour, can be distinguished from a deleted one. */
function isWarningDistinct(colors: ThemeColors) {
  // Hues lie on a circle, so the shorter way round counts. With deletions at 345° and warnings at
  // 40° the difference is 305, the other way is 55, and 55 reaches the limit of 48. At 350° and
  // 10° only 20 remain, and the caller takes a fixed orange. It does so for variants with seeds in
  // any case.
  const hueDifference = hue(hexToOklch(colors.diffDelete ?? colors.error).h - hexToOklch(colors.warning).h)
  return Math.min(hueDifference, 360 - hueDifference) >= 48
}

/**
 * Each key is the token referred to, and its list holds the names that show the same value. A name
 * may stand in one list only, because the last entry would silently win. The two diff keys at the
 * end are classic tokens themselves, so overriding `text-diff-add-base` also recolours its icon.
 */
const aliasesByToken = {
  "v2-background-bg-base": ["background-base", "input-base"],
  "v2-background-bg-layer-01": ["surface-base"],
  "v2-background-bg-layer-02": ["surface-base-hover", "button-secondary-hover"],
  "v2-background-bg-layer-03": ["surface-base-active"],
  "v2-background-bg-button-neutral": ["surface-raised-stronger-non-alpha", "button-secondary-base"],
  "v2-background-bg-accent": ["button-primary-base"],
  "v2-overlay-simple-overlay-hover": ["surface-hover", "surface-raised-base-hover"],
  "v2-overlay-simple-overlay-pressed": ["surface-raised-base-active"],
  "v2-state-bg-danger": ["surface-critical-weak"],
  "v2-state-bg-warning": ["surface-warning-base"],
  "v2-state-border-warning": ["border-warning-base"],
  "v2-state-fg-danger": [
    "text-error",
    "text-on-critical-base",
    "border-error",
    "border-critical-selected",
    "icon-critical-base"
  ],
  "v2-state-fg-info": ["icon-info-active"],
  "v2-state-fg-success": ["icon-success-active"],
  "v2-state-fg-warning": ["icon-warning-active"],
  "v2-text-text-base": [
    "text-strong",
    "icon-active",
    "icon-hover",
    "icon-strong-base",
    "icon-strong-hover",
    "icon-strong-active",
    "icon-strong-focus"
  ],
  "v2-text-text-muted": ["text-base"],
  "v2-text-text-faint": ["text-weak"],
  "v2-border-border-weak": ["border-weaker-base"],
  "v2-border-border-muted": ["border-weak-base"],
  "v2-border-border-base": ["border-base"],
  "v2-border-border-strong": ["border-hover", "border-strong-base"],
  "v2-border-border-focus": ["border-focus", "border-selected", "border-interactive-focus"],
  "v2-icon-icon-base": ["icon-base"],
  "v2-icon-icon-muted": ["icon-weak-base"],
  "v2-icon-icon-inverse": ["icon-invert-base"],
  "v2-icon-icon-accent": ["icon-interactive-base"],
  "v2-elevation-button-neutral": ["shadow-xs"],
  "v2-elevation-raised": ["shadow-md"],
  "v2-elevation-floating": ["shadow-lg-border-base"],
  "text-diff-add-base": ["icon-diff-add-base"],
  "text-diff-delete-base": ["icon-diff-delete-base"]
}
