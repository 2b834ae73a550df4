// The "v2-" tokens: colour ramps, the roles that refer to them, and readable colours for text and icons.

import { blend, contrastRatio, hexToOklch, shift } from "#renderer/kit/theme/oklch.ts"
import { getColors, getHex, ref, type ThemeVariant, type Tokens } from "#renderer/kit/theme/theme.ts"
import { generateGreyRamp, generateHueRamp, type Scale } from "#renderer/kit/theme/tokens/scales.ts"
import { resolveSemanticTokens } from "#renderer/kit/theme/tokens/semantics.ts"

/**
 * Later groups win, so the order matters: ramps, roles, then text and icon colours, and the
 * overrides of the variant last. Icon greys are chosen from the derived ramp, so a grey replaced
 * in `v2Overrides` doesn't influence that choice.
 */
export function resolvePrefixedTokens(variant: ThemeVariant, isDark: boolean): Tokens {
  const primitives = generatePrimitives(variant, isDark)
  return {
    ...primitives,
    ...resolveSemanticTokens(isDark),
    ...mapForeground(readPalette(variant).ink, isDark, primitives, variant.overrides),
    ...variant.v2Overrides
  }
}

/** Returns the step nearest to `target` that has enough contrast, or `target` if none has. */
export function pickGrey(primitives: Tokens, background: string, minContrast: number, target: number) {
  const readable = GREY_STEPS.filter((step) => {
    const grey = greyHex(primitives, step)
    // A missing grey, or one that isn't a hex colour, has no measurable contrast and is skipped.
    return grey !== undefined && contrastRatio(grey, background) >= minContrast
  })
  // The sort is stable, so of two steps equally far from the target the lower one is returned.
  return readable.toSorted((a, b) => Math.abs(a - target) - Math.abs(b - target))[0] ?? target
}

/**
 * Has one entry per colour of a `Scale`, in the same order: index 0 becomes step 100 and index 11
 * step 1200.
 */
const GREY_STEPS = [100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 1100, 1200]

const ALPHA_PRIMITIVES = {
  "v2-alpha-light-0": "#ffffff00",
  "v2-alpha-light-2": "#ffffff05",
  "v2-alpha-light-6": "#ffffff0f",
  "v2-alpha-light-16": "#ffffff29",
  "v2-alpha-light-20": "#ffffff33",
  "v2-alpha-dark-20": "#00000033"
}

function readPalette(variant: ThemeVariant) {
  const colors = getColors(variant)
  // Variants with seeds have no ink, so the neutral colour takes its place.
  return { ...colors, ink: colors.ink ?? colors.neutral }
}

function generatePrimitives(variant: ThemeVariant, isDark: boolean): Tokens {
  const palette = readPalette(variant)
  const ramp = (name: string, seed: string) => assignHueRamp(name, generateHueRamp(seed, isDark))
  // A theme defines neither orange nor cyan. They are shifted from the warning and the info
  // colour.
  return {
    ...ALPHA_PRIMITIVES,
    ...assignHueRamp("grey", generateGreyRamp(palette.neutral, palette.ink, isDark)),
    ...ramp("blue", palette.interactive),
    ...ramp("green", palette.success),
    ...ramp("yellow", palette.warning),
    ...ramp("red", palette.error),
    ...ramp("purple", palette.accent),
    ...ramp("pink", palette.info),
    ...ramp("orange", shift(palette.warning, { h: -22, l: -0.082, c: 0.94 })),
    ...ramp("cyan", shift(palette.info, { h: -12, l: 0.128, c: 1.12 }))
  }
}

const assignHueRamp = (name: string, colors: Scale) =>
  Object.fromEntries(colors.map((color, index) => [`v2-${name}-${GREY_STEPS[index]}`, color]))

/**
 * Derives the text colours from the ink and picks icon greys by their contrast with the background
 * they are on.
 */
function mapForeground(ink: string, isDark: boolean, primitives: Tokens, overrides: Tokens = {}): Tokens {
  const { l } = hexToOklch(ink)
  // Corrects only an ink that is too weak for the mode. In dark mode a lightness of 0.78 is raised
  // by 0.04, and from 0.88 on nothing is added. In light mode 0.28 is lowered by 0.024, and 0.18
  // or less stays.
  const body = isDark
    ? shift(ink, { l: Math.max(0, 0.88 - l) * 0.4, c: 1.04 })
    : shift(ink, { l: -Math.max(0, l - 0.18) * 0.24, c: 1.02 })
  const semantics = resolveSemanticTokens(isDark)
  const background = (name: string) => resolveGreyRef(semantics[`v2-background-bg-${name}`], primitives)
  // The contrast is measured on hex colours, but the token refers to the chosen step.
  const icon = (on: string, minContrast: number, target: number) =>
    ref(`v2-grey-${pickGrey(primitives, background(on), minContrast, target)}`)
  // A classic `text-weak` override also sets the muted text here. Muted icons need a contrast of
  // only 3, the other greys 7.
  return {
    "v2-text-text-base": isDark ? blend("#ffffff", body, 0.9) : shift(body, { l: -0.07, c: 1.04 }),
    "v2-text-text-muted": overrides["text-weak"] ?? shift(body, { l: isDark ? -0.11 : 0.11, c: 0.9 }),
    "v2-text-text-faint": shift(body, isDark ? { l: -0.2, c: 0.78 } : { l: 0.21, c: 0.72 }),
    "v2-icon-icon-base": icon("base", 7, isDark ? 400 : 800),
    "v2-icon-icon-muted": icon("base", 3, 600),
    "v2-icon-icon-inverse": icon("inverse", 7, hexToOklch(background("inverse")).l > 0.55 ? 1100 : 100),
    "v2-icon-icon-contrast": icon("contrast", 7, 100),
    "v2-icon-icon-accent": ref(isDark ? "v2-blue-400" : "v2-blue-600"),
    "v2-icon-icon-accent-hover": ref(isDark ? "v2-blue-300" : "v2-blue-700")
  }
}

function resolveGreyRef(value: string | undefined, primitives: Tokens) {
  // Accepts a plain reference only: `var(--v2-grey-1100)` gives 1100, whereas a mixed colour has
  // no single hex value to measure and throws.
  const step = value?.match(/^var\(--v2-grey-(\d+)\)$/)?.[1]
  if (!step) throw new Error(`Expected grey primitive ref, got ${value}`)
  const grey = greyHex(primitives, Number(step))
  if (!grey) throw new Error(`Missing grey primitive v2-grey-${step}`)
  return grey
}

const greyHex = (primitives: Tokens, step: number) => getHex(primitives[`v2-grey-${step}`])
