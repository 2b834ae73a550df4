// Converts colours between hex text, sRGB fractions and OKLCH, where equal steps look equally large.

interface Rgb {
  r: number
  g: number
  b: number
}

interface Oklch {
  l: number
  c: number
  h: number
}

/** Ignores alpha, and returns black for text that is no colour. */
export function hexToRgb(hex: string): Rgb {
  const digits = hex.replace("#", "")
  const full = digits.length === 3 || digits.length === 4 ? digits.replace(/./g, "$&$&") : digits
  const value = Number.parseInt(full.slice(0, 6), 16) || 0
  return { r: ((value >> 16) & 255) / 255, g: ((value >> 8) & 255) / 255, b: (value & 255) / 255 }
}

export function hexToOklch(hex: string) {
  const { r, g, b } = hexToRgb(hex)
  return rgbToOklch(r, g, b)
}

export const oklchToHex = (color: Oklch) => rgbToHex(oklchToRgb(fitOklch(color)))

function rgbToOklch(r: number, g: number, b: number): Oklch {
  const red = srgbToLinear(r)
  const green = srgbToLinear(g)
  const blue = srgbToLinear(b)
  const long = Math.cbrt(0.4122214708 * red + 0.5363325363 * green + 0.0514459929 * blue)
  const medium = Math.cbrt(0.2119034982 * red + 0.6806995451 * green + 0.1073969566 * blue)
  const short = Math.cbrt(0.0883024619 * red + 0.2817188376 * green + 0.6299787005 * blue)
  return fromAxes(
    0.2104542553 * long + 0.793617785 * medium - 0.0040720468 * short,
    1.9779984951 * long - 2.428592205 * medium + 0.4505937099 * short,
    0.0259040371 * long + 0.7827717662 * medium - 0.808675766 * short
  )
}

/** The channels aren't clamped: one outside 0 to 1 means that a screen can't show the colour. */
function oklchToRgb(color: Oklch): Rgb {
  const [a, b] = toAxes(color)
  const long = (color.l + 0.3963377774 * a + 0.2158037573 * b) ** 3
  const medium = (color.l - 0.1055613458 * a - 0.0638541728 * b) ** 3
  const short = (color.l - 0.0894841775 * a - 1.291485548 * b) ** 3
  return {
    r: linearToSrgb(4.0767416621 * long - 3.3077115913 * medium + 0.2309699292 * short),
    g: linearToSrgb(-1.2684380046 * long + 2.6097574011 * medium - 0.3413193965 * short),
    b: linearToSrgb(-0.0041960863 * long - 0.7034186147 * medium + 1.707614701 * short)
  }
}

/** Keeps lightness and hue, and reduces chroma by tenths until a screen can show the colour. */
export function fitOklch(color: Oklch): Oklch {
  const base = { l: clamp(color.l, 0, 1), c: Math.max(0, color.c), h: hue(color.h) }
  for (let step = 0; step <= 24; step++) {
    const candidate = { ...base, c: base.c * 0.9 ** step }
    if (Object.values(oklchToRgb(candidate)).every(isShowable)) return candidate
  }
  return { ...base, c: 0 }
}

/** Adds `l` and `h`, and multiplies by `c`. */
export function shift(hex: string, by: Partial<Oklch>) {
  const { l, c, h } = hexToOklch(hex)
  return oklchToHex({ l: l + (by.l ?? 0), c: c * (by.c ?? 1), h: h + (by.h ?? 0) })
}

/** Mixes along a straight line. Around the hue circle, a warm paper colour and a blue ink would give green. */
export function mixColors(from: string, to: string, amount: number) {
  const start = hexToOklch(from)
  const end = hexToOklch(to)
  const [startA, startB] = toAxes(start)
  const [endA, endB] = toAxes(end)
  return oklchToHex(
    fromAxes(interpolate(start.l, end.l, amount), interpolate(startA, endA, amount), interpolate(startB, endB, amount))
  )
}

/** Returns the colour that a browser shows for a translucent colour on top of another. */
export function blend(top: string, bottom: string, opacity: number) {
  const over = hexToRgb(top)
  const under = hexToRgb(bottom)
  const channel = (name: keyof Rgb) => interpolate(under[name], over[name], opacity)
  return rgbToHex({ r: channel("r"), g: channel("g"), b: channel("b") })
}

/** Returns the WCAG 2 contrast ratio, from 1 to 21. */
export function contrastRatio(foreground: string, background: string) {
  const first = luminance(foreground)
  const second = luminance(background)
  return (Math.max(first, second) + 0.05) / (Math.min(first, second) + 0.05)
}

export const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))
export const hue = (degrees: number) => ((degrees % 360) + 360) % 360

// Tolerates rounding errors, or a colour at the limit would lose a tenth of its chroma.
const isShowable = (channel: number) => channel >= -1e-5 && channel <= 1 + 1e-5
const srgbToLinear = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4)
const linearToSrgb = (value: number) => (value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055)
const interpolate = (from: number, to: number, amount: number) => from + (to - from) * amount

const DEGREE = Math.PI / 180
const toAxes = ({ c, h }: Oklch) => [c * Math.cos(h * DEGREE), c * Math.sin(h * DEGREE)] as const
const fromAxes = (l: number, a: number, b: number) => ({ l, c: Math.hypot(a, b), h: hue(Math.atan2(b, a) / DEGREE) })

function rgbToHex({ r, g, b }: Rgb) {
  const bytes = [r, g, b].map((channel) => Math.round(clamp(channel, 0, 1) * 255))
  return `#${bytes.map((byte) => byte.toString(16).padStart(2, "0")).join("")}`
}

// WCAG 2 has its threshold at 0.03928 instead of 0.04045, but no 8-bit channel value lies between the two.
function luminance(hex: string) {
  const { r, g, b } = hexToRgb(hex)
  return 0.2126 * srgbToLinear(r) + 0.7152 * srgbToLinear(g) + 0.0722 * srgbToLinear(b)
}
