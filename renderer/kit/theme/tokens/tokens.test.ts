/*
 * Checks the token maps that `resolveThemeVariant` and `resolvePrefixedTokens` derive, mostly from
 * the light palette of the default theme. Some tests change a single colour of it, so that one
 * rule decides the result. The expected numbers restate limits from the code under test and have
 * to change with them.
 */
import { expect, test } from "vitest"
import { defaultTheme } from "#renderer/kit/theme/catalogue/default.ts"
import { hexToOklch, oklchToHex } from "#renderer/kit/theme/oklch.ts"
import { resolveThemeVariant } from "#renderer/kit/theme/tokens/classic.ts"
import { pickGrey, resolvePrefixedTokens } from "#renderer/kit/theme/tokens/v2.ts"

const { palette } = defaultTheme.light
/**
 * Seeds have no ink, so it is left out, and the colours that seeds need in addition are filled in.
 */
const { ink: _, ...basic } = palette
const seeds = { ...basic, interactive: "#8a3f8c", diffAdd: "#1d7043", diffDelete: "#b5342b" }

test("a variant has a palette or seeds", () => {
  expect(() => resolveThemeVariant({}, false)).toThrow("Theme variant requires `palette` or `seeds`")
  expect(() => resolveThemeVariant({ palette, seeds }, false)).toThrow("cannot define both")
})

test.for([{ palette }, { seeds }])("every reference in the tokens has a definition", (variant) => {
  for (const isDark of [false, true]) {
    const tokens = { ...resolveThemeVariant(variant, isDark), ...resolvePrefixedTokens(variant, isDark) }
    const wanted = new Set(
      Object.values(tokens)
        .join()
        .match(/(?<=var\(--)[\w-]+/g)
    )
    // `shadow-xs-border-focus` refers to it, but neither map defines it.
    expect([...wanted].filter((name) => !(name in tokens))).toEqual(["focus-ring"])
  }
})

test.for([
  [40, 80, true],
  [10, 350, true],
  [40, 345, false]
] as const)("with warnings at %d° and deletions at %d°, changed files have the warning colour: %s", ([a, b, own]) => {
  // Lightness and chroma are equal, so the hue alone decides. The flag is true where the fixed
  // orange is expected: 40° and 20° apart are below the limit of 48, and 55° is above it.
  const color = (h: number) => oklchToHex({ l: 0.6, c: 0.1, h })
  const tokens = resolveThemeVariant({ palette: { ...palette, warning: color(a), diffDelete: color(b) } }, false)
  expect(tokens["icon-diff-modified-base"] === "#FF8C00").toBe(own)
})

test("an accent that is nearly white still gives a ramp from light to dark", () => {
  const tokens = resolvePrefixedTokens({ palette: { ...palette, interactive: "#e8f0ff" } }, false)
  // Steps 600 and 1200 stop at their upper limits, 0.72 and 0.22.
  const lightness = [100, 600, 1200].map((step) => hexToOklch(tokens[`v2-blue-${step}`]!).l)
  expect(lightness).toEqual([0.99, 0.72, 0.22].map((value) => expect.closeTo(value, 2)))
})

test("overrides take precedence over derived tokens", () => {
  const tokens = resolvePrefixedTokens(
    { palette, overrides: { "text-weak": "#123" }, v2Overrides: { "v2-grey-300": "#abc" } },
    true
  )
  expect(tokens).toMatchObject({ "v2-text-text-muted": "#123", "v2-grey-300": "#abc" })
})

test("the grey of an icon is the nearest one that is visible on its background", () => {
  const greys = { "v2-grey-100": "#fff", "v2-grey-300": "#ddd", "v2-grey-400": "#333", "v2-grey-500": "#ddd" }
  // Steps 300 and 500 are equally near to 400, and the lower one wins. On the middle grey below
  // nothing reaches 7, so the target comes back.
  expect(pickGrey(greys, "#000", 7, 400)).toBe(300)
  expect(pickGrey(greys, "#888", 7, 900)).toBe(900)
})
