/*
 * Checks the colour conversions against fixed values and against the browser's own OKLCH.
 */
import { expect, test } from "vitest"
import { contrastRatio, fitOklch, hexToOklch, hexToRgb, oklchToHex } from "#renderer/kit/theme/oklch.ts"

// Three or four digits are doubled and alpha is dropped: "F80C" becomes "FF8800CC", then "FF8800".
test.for([
  ["#f80", "#ff8800"],
  ["F80C", "#ff8800"],
  ["#24599e80", "#24599e"],
  ["#ffffff", "#ffffff"],
  ["#zzz", "#000000"],
  ["", "#000000"]
] as const)("%j is converted to OKLCH and back to %s", ([given, written]) => {
  expect(oklchToHex(hexToOklch(given))).toBe(written)
})

test.for([20, 110, 200, 290])("the hue %d has the same colour as in the browser", (h) => {
  const canvas = new OffscreenCanvas(1, 1).getContext("2d")!
  canvas.fillStyle = `oklch(0.62 0.09 ${h})`
  canvas.fillRect(0, 0, 1, 1)
  const theirs = canvas.getImageData(0, 0, 1, 1).data
  const ours = Object.values(hexToRgb(oklchToHex({ l: 0.62, c: 0.09, h })))
  // Both sides are rounded to bytes, so a difference of 1 passes and 2 fails.
  for (const [index, channel] of ours.entries()) expect(Math.abs(channel * 255 - theirs[index]!)).toBeLessThan(1.5)
})

test("a colour that screens can't show loses only chroma", () => {
  expect(fitOklch({ l: 0.9, c: 0.4, h: -90 })).toEqual({ l: 0.9, c: expect.closeTo(0.047, 2), h: 270 })
  // Lightness is clamped to 1, where even the last step's chroma, 0.1 × 0.9^24 ≈ 0.008, can't be
  // shown, so none is left.
  expect(fitOklch({ l: 1.2, c: 0.1, h: 30 })).toEqual({ l: 1, c: 0, h: 30 })
})

test("the contrast ratio matches the published values", () => {
  expect(contrastRatio("#000", "#fff")).toBeCloseTo(21)
  expect(contrastRatio("#fff", "#767676")).toBeCloseTo(4.54)
})
