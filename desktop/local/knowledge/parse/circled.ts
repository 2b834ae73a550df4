// XeTeX takes the circled digits of Chinese footnotes from a font of ornaments, and a PDF doesn't say so: ① reads as "¨".

const READ_AS = "¨≠ÆØ∞±≤≥¥μ"
/** In letter heights. The ∞ and ± of formulas are narrower or wider. */
const WIDTH = 0.788

export function restoreCircled(text: string, width: number) {
  const digit = text.length === 1 && Math.abs(width - WIDTH) < 0.002 ? READ_AS.indexOf(text) : -1
  return digit < 0 ? text : "①②③④⑤⑥⑦⑧⑨⑩"[digit]!
}
