// The other themes. Each is defined by a paper colour, an accent colour, and the lightness of its dark scheme.

import { defaultTheme } from "#renderer/kit/theme/catalogue/default.ts"
import type { ThemeID } from "#renderer/kit/theme/catalogue/ids.ts"
import names from "#renderer/kit/theme/catalogue/texts/en.ts"
import { oklchToHex } from "#renderer/kit/theme/oklch.ts"
import type { ThemeFile } from "#renderer/kit/theme/theme.ts"

/**
 * Takes the default theme's palettes and replaces three colours in each mode: `neutral` and `ink`
 * have the hue of the paper, `primary` that of the accent. The spreads must come first, or the
 * default colours would overwrite these.
 */
export function paletteTheme(id: keyof typeof recipes): ThemeFile {
  const { paper, accent, darkLightness } = recipes[id]
  // `strength` scales the chroma only: celadon's accent has 0.06 in light mode and 0.06 × 0.8 =
  // 0.048 in dark mode. `oklchToHex` lowers the chroma further if a screen can't show the colour.
  const color = (l: number, [h, c]: Tint, strength = 1) => oklchToHex({ l, c: c * strength, h })
  // In light mode, a more colourful paper is also a little darker: parchment gets 0.957 - 0.028 /
  // 2 = 0.943, while kestrune, with no chroma, stays at 0.957. In dark mode, the recipe sets the
  // lightness directly.
  return {
    id,
    name: names[`theme.name.${id}`],
    light: {
      palette: {
        ...defaultTheme.light.palette,
        neutral: color(0.957 - paper[1] / 2, paper),
        ink: color(0.25, paper),
        primary: color(0.48, accent)
      }
    },
    dark: {
      palette: {
        ...defaultTheme.dark.palette,
        neutral: color(darkLightness, paper),
        ink: color(0.92, paper, 0.6),
        primary: color(0.67, accent, 0.8)
      }
    }
  }
}

/** Hue and chroma in OKLCH. */
type Tint = [hue: number, chroma: number]

/**
 * The type asks for a recipe for each named theme except "mq-2", and refuses one without a name.
 * Hue comes before chroma in both pairs, and swapped numbers would still compile. With a chroma of
 * 0, as in kestrune's paper, the hue has no effect. `darkLightness` lies between 0.18 and 0.275
 * here, and the dark ink has a fixed lightness of 0.92, so a lighter dark paper leaves less
 * contrast. The catalogue test measures the result for each entry.
 */
const recipes: Record<Exclude<ThemeID, "mq-2">, { paper: Tint; accent: Tint; darkLightness: number }> = {
  kestrune: { paper: [0, 0], accent: [265, 0.015], darkLightness: 0.2 },
  snow: { paper: [250, 0.002], accent: [255, 0.13], darkLightness: 0.18 },
  graphite: { paper: [270, 0.004], accent: [250, 0.04], darkLightness: 0.25 },
  slate: { paper: [255, 0.012], accent: [245, 0.07], darkLightness: 0.27 },
  mist: { paper: [200, 0.006], accent: [215, 0.05], darkLightness: 0.275 },
  moonlight: { paper: [235, 0.014], accent: [240, 0.09], darkLightness: 0.24 },
  glacier: { paper: [215, 0.018], accent: [225, 0.08], darkLightness: 0.26 },
  ocean: { paper: [230, 0.026], accent: [205, 0.075], darkLightness: 0.21 },
  cobalt: { paper: [260, 0.016], accent: [262, 0.15], darkLightness: 0.23 },
  indigo: { paper: [85, 0.01], accent: [272, 0.11], darkLightness: 0.22 },
  midnight: { paper: [272, 0.026], accent: [280, 0.1], darkLightness: 0.19 },
  iris: { paper: [285, 0.01], accent: [290, 0.14], darkLightness: 0.235 },
  wisteria: { paper: [305, 0.018], accent: [303, 0.1], darkLightness: 0.25 },
  dusk: { paper: [295, 0.024], accent: [45, 0.09], darkLightness: 0.245 },
  lotus: { paper: [330, 0.012], accent: [325, 0.065], darkLightness: 0.26 },
  plum: { paper: [345, 0.016], accent: [340, 0.11], darkLightness: 0.21 },
  peach: { paper: [10, 0.016], accent: [358, 0.11], darkLightness: 0.255 },
  rouge: { paper: [40, 0.007], accent: [10, 0.125], darkLightness: 0.2 },
  cinnabar: { paper: [85, 0.014], accent: [33, 0.125], darkLightness: 0.215 },
  coral: { paper: [210, 0.01], accent: [28, 0.105], darkLightness: 0.25 },
  maple: { paper: [55, 0.016], accent: [40, 0.115], darkLightness: 0.22 },
  clay: { paper: [45, 0.02], accent: [42, 0.075], darkLightness: 0.265 },
  dawn: { paper: [65, 0.018], accent: [285, 0.08], darkLightness: 0.25 },
  walnut: { paper: [65, 0.012], accent: [55, 0.055], darkLightness: 0.205 },
  amber: { paper: [75, 0.008], accent: [65, 0.095], darkLightness: 0.185 },
  parchment: { paper: [88, 0.028], accent: [50, 0.07], darkLightness: 0.255 },
  linen: { paper: [90, 0.014], accent: [235, 0.055], darkLightness: 0.27 },
  ginkgo: { paper: [100, 0.022], accent: [88, 0.085], darkLightness: 0.23 },
  tea: { paper: [95, 0.018], accent: [140, 0.06], darkLightness: 0.245 },
  olive: { paper: [112, 0.016], accent: [116, 0.08], darkLightness: 0.22 },
  moss: { paper: [135, 0.024], accent: [138, 0.075], darkLightness: 0.25 },
  bamboo: { paper: [125, 0.01], accent: [148, 0.095], darkLightness: 0.235 },
  pine: { paper: [160, 0.008], accent: [162, 0.055], darkLightness: 0.19 },
  mint: { paper: [168, 0.018], accent: [166, 0.085], darkLightness: 0.26 },
  celadon: { paper: [175, 0.014], accent: [182, 0.06], darkLightness: 0.24 },
  lake: { paper: [198, 0.02], accent: [198, 0.075], darkLightness: 0.225 }
}
