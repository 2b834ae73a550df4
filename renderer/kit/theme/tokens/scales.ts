// Derives twelve colours from one: a scale runs from background to ink, a hue ramp always from light to dark.

import { blend, clamp, hexToOklch, mixColors, oklchToHex } from "#renderer/kit/theme/oklch.ts"

/**
 * The fixed length makes a table with a missing entry a type error, and an `Index` can't reach
 * past the end.
 */
type Twelve<T> = readonly [T, T, T, T, T, T, T, T, T, T, T, T]
type Index = 0 | 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10 | 11
export type Scale = Twelve<string>

/**
 * Keeps the hue of the seed in all steps and takes most lightness values from a table. In light
 * mode step 8 has the lightness of the seed itself. In dark mode steps 8 to 10 follow it within
 * limits: a seed of 0.8 gives 0.66, 0.712 and 0.868, the last one raised from 0.833.
 */
export function generateScale(seed: string, isDark: boolean): Scale {
  const { l, c, h } = hexToOklch(seed)
  const solid = clamp(l * 0.825, 0.53, 0.705)
  const hovered = clamp(l * 0.89, 0.61, 0.79)
  const text = clamp(l + 0.033, 0.868, 0.943)
  const lightness: Twelve<number> = isDark
    ? [0.118, 0.138, 0.167, 0.202, 0.246, 0.304, 0.378, 0.468, solid, hovered, text, 0.984]
    : [0.993, 0.983, 0.962, 0.936, 0.906, 0.866, 0.811, 0.74, l, Math.max(0, l - 0.036), 0.49, 0.27]
  // Factors for the chroma of the seed, lowest at the background end so that large surfaces are
  // only tinted.
  const chroma: Twelve<number> = isDark
    ? [0.52, 0.68, 0.86, 1.02, 1.14, 1.24, 1.36, 1.48, 1.56, 1.64, 1.62, 1.15]
    : [0.12, 0.24, 0.46, 0.68, 0.84, 0.98, 1.08, 1.16, 1.22, 1.26, 1.18, 0.98]
  return makeScale((step) => oklchToHex({ l: lightness[step], c: c * chroma[step], h }))
}

export function generateNeutralScale(seed: string, isDark: boolean, ink?: string): Scale {
  if (ink) {
    const background = backgroundOf(seed, isDark)
    const amounts: Twelve<number> = isDark
      ? [0, 0.018, 0.039, 0.064, 0.097, 0.143, 0.212, 0.31, 0.46, 0.649, 0.845, 0.984]
      : [0, 0.022, 0.042, 0.068, 0.102, 0.146, 0.208, 0.296, 0.432, 0.61, 0.81, 0.965]
    // The amount is 0 at the first step, which is therefore the background itself. The last step
    // is almost pure ink.
    return makeScale((step) => mixColors(background, ink, amounts[step]))
  }
  const { l, c, h } = hexToOklch(seed)
  const lightness: Twelve<number> = isDark
    ? [0.138, 0.156, 0.178, 0.202, 0.232, 0.272, 0.326, 0.404, clamp(l * 0.83, 0.43, 0.55), 0.596, 0.719, 0.956]
    : [0.991, 0.979, 0.964, 0.946, 0.931, 0.913, 0.891, 0.83, l, 0.617, 0.542, 0.205]
  // Caps the chroma so that a vivid seed still gives greys: 0.1 becomes 0.04 in light mode, while
  // 0.02 stays as it is.
  return makeScale((step) => oklchToHex({ l: lightness[step], c: Math.min(c, isDark ? 0.068 : 0.04), h }))
}

/** Opaque colours that look like translucent ink on the background. */
export function generateNeutralAlphaScale(neutral: Scale, isDark: boolean): Scale {
  const opacities: Twelve<number> = isDark
    ? [0.038, 0.066, 0.1, 0.142, 0.19, 0.252, 0.334, 0.446, 0.58, 0.718, 0.854, 0.985]
    : [0.03, 0.06, 0.1, 0.145, 0.2, 0.265, 0.35, 0.47, 0.61, 0.74, 0.86, 0.97]
  return makeScale((step) => blend(neutral[11], neutral[0], opacities[step]))
}

export function generateHueRamp(seed: string, isDark: boolean): Scale {
  const { l, c, h } = hexToOklch(seed)
  // The limits fall from step to step like the offsets do, so the order holds for any seed. One
  // with a lightness of 0.95 gives 0.72 at index 5 and 0.22 at the end.
  const lightness: Twelve<number> = [
    0.99,
    0.965,
    0.93,
    0.885,
    0.835,
    clamp(l, 0.48, 0.72),
    clamp(l - 0.07, 0.4, 0.64),
    clamp(l - 0.14, 0.32, 0.55),
    clamp(l - 0.21, 0.24, 0.46),
    clamp(l - 0.28, 0.17, 0.38),
    clamp(l - 0.34, 0.12, 0.3),
    clamp(l - 0.4, 0.08, 0.22)
  ]
  const chroma: Twelve<number> = [0.28, 0.48, 0.68, 0.86, 1.02, 1.28, 1.34, 1.28, 1.18, 1.08, 0.98, 0.88]
  return makeScale((step) => oklchToHex({ l: lightness[step], c: c * chroma[step] * (isDark ? 1 : 1.05), h }))
}

/** The greys of the default theme, tinted with the neutral colour at the light end and with the ink at the other. */
export function generateGreyRamp(neutral: string, ink: string, isDark: boolean): Scale {
  const lightness: Twelve<number> = isDark
    ? [0.964, 0.921, 0.86, 0.785, 0.722, 0.62, 0.423, 0.352, 0.3, 0.264, 0.235, 0.19]
    : [0.995, 0.976, 0.955, 0.919, 0.864, 0.6, 0.514, 0.43, 0.355, 0.296, 0.247, 0.2]
  // The ink tints the steps used for text, which are the light ones in dark mode and the dark ones
  // in light mode.
  const inkShare: Twelve<number> = isDark
    ? [1, 1, 0.9, 0.8, 0.6, 0.4, 0, 0, 0, 0, 0, 0]
    : [0, 0, 0, 0, 0, 0.4, 0.6, 0.8, 0.9, 1, 1, 1]
  // The surfaces follow the lightness of the neutral colour, within limits that keep text readable.
  const paper = hexToOklch(neutral).l
  // A dark neutral of 0.2 gives -0.035, which moves index 10 from 0.235 to exactly 0.2.
  const offset = isDark ? clamp(paper - 0.235, -0.06, 0.04) : clamp(paper - 0.955, -0.02, 0.01)
  return makeScale((step) => {
    const { c, h } = hexToOklch(mixColors(neutral, ink, inkShare[step]))
    const sheetTint = isDark ? 1 : Math.min(1, 0.4 + 0.3 * step)
    // Steps with a share of ink keep their lightness, so only surfaces move with the neutral
    // colour.
    return oklchToHex({ l: lightness[step] + (inkShare[step] === 0 ? offset : 0), c: c * sheetTint, h })
  })
}

function backgroundOf(seed: string, isDark: boolean) {
  const { l, c, h } = hexToOklch(seed)
  if (isDark) {
    const darkening = clamp(0.19 + Math.max(0, l - 0.12) * 0.33 + c * 1.95, 0.17, 0.27)
    return oklchToHex({ l: l * (1 - darkening), c: c * (1 - 0.12 * darkening), h })
  }
  // The share of the way to white. A seed of 0.5 is far from a page background and jumps to 0.93,
  // whereas a light one moves by 10 to 28 percent of the remaining distance.
  const lightening = l < 0.82 ? 0.86 : clamp(0.1 + c * 3.2 + Math.max(0, 0.95 - l) * 0.35, 0.1, 0.28)
  return oklchToHex({ l: l + (1 - l) * lightening, c: c * (1 - lightening), h })
}

function makeScale(at: (step: Index) => string): Scale {
  return [at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7), at(8), at(9), at(10), at(11)]
}
