// The codes of TeX's own fonts. Old PDFs have no other names for their characters.

/** The characters that a page uses of a font. */
interface UsedCharacters {
  /** The width of each code. */
  widths: ReadonlyMap<number, number>
  /** The length of the longest word. */
  longestWord: number
}

/** Text in the original encoding and the one for accented letters, typewriter, italic and other signs of formulas. */
export type TexEncoding = "OT1" | "T1" | "typewriter" | "OML" | "OMS"

const tableOf = (first: number, characters: string) =>
  characters.split(" ").map((character, index): [number, string] => [first + index, character])

const TEXT = [
  ...tableOf(0x00, "Γ Δ Θ Λ Ξ Π Σ Υ Φ Ψ Ω ff fi fl ffi ffl ı ȷ ` ´ ˇ ˘ ¯ ˚ ¸ ß æ œ ø Æ Œ Ø"),
  ...tableOf(0x5b, "[ “ ] ˆ ˙ ‘"),
  ...tableOf(0x7b, "– — ˝ ˜ ¨")
]
const TABLES: Record<TexEncoding, ReadonlyMap<number, string>> = {
  OT1: new Map([...TEXT, [0x22, "”"], [0x27, "’"], [0x3c, "¡"], [0x3e, "¿"]]),
  T1: new Map([
    ...tableOf(0x00, "` ´ ˆ ˜ ¨ ˝ ˚ ˇ ˘ ¯ ˙ ¸ ˛ ‚ ‹ › “ ” „ « » – —"),
    ...tableOf(0x19, "ı ȷ ff fi fl ffi ffl"),
    ...tableOf(0x80, "Ă Ą Ć Č Ď Ě Ę Ğ Ĺ Ľ Ł Ń Ň Ŋ Ő Ŕ Ř Ś Š Ş Ť Ţ Ű Ů Ÿ Ź Ž Ż Ĳ İ đ §"),
    ...tableOf(0xa0, "ă ą ć č ď ě ę ğ ĺ ľ ł ń ň ŋ ő ŕ ř ś š ş ť ţ ű ů ÿ ź ž ż ĳ ¡ ¿ £"),
    [0x27, "’"],
    [0x60, "‘"],
    [0xd7, "Œ"],
    [0xdf, "ẞ"],
    [0xf7, "œ"],
    [0xff, "ß"]
  ]),
  typewriter: new Map(),
  OML: new Map([
    ...tableOf(0x00, "Γ Δ Θ Λ Ξ Π Σ Υ Φ Ψ Ω α β γ δ ϵ ζ η θ ι κ λ μ ν ξ π ρ σ τ υ ϕ χ ψ ω ε ϑ ϖ ϱ ς φ"),
    ...tableOf(0x3a, ". , < / > ⋆ ∂"),
    [0x60, "ℓ"]
  ]),
  OMS: new Map([
    ...tableOf(0x00, "− · × ∗ ÷ ⋄ ± ∓ ⊕ ⊖ ⊗ ⊘ ⊙ ○ ∘ • ≍ ≡ ⊆ ⊇ ≤ ≥ ≼ ≽ ∼ ≈ ⊂ ⊃ ≪ ≫ ≺ ≻"),
    ...tableOf(0x20, "← → ↑ ↓ ↔ ↗ ↘ ≃ ⇐ ⇒ ⇑ ⇓ ⇔ ↖ ↙ ∝ ′ ∞ ∈ ∋ △ ▽ / ↦ ∀ ∃ ¬ ∅ ℜ ℑ ⊤ ⊥ ℵ"),
    ...tableOf(0x5b, "∪ ∩ ⊎ ∧ ∨ ⊢ ⊣ ⌊ ⌋ ⌈ ⌉ { } ⟨ ⟩ | ‖ ↕ ⇕ \\ ≀ √ ⨿ ∇ ∫ ⊔ ⊓ ⊑ ⊒ § † ‡ ¶")
  ])
}

export const texCharacter = (code: number, encoding: TexEncoding) =>
  TABLES[encoding].get(code) ?? String.fromCharCode(code)

/** The fonts don't tell their encoding. In formulas, there are no words. */
export function texEncodingOf({ widths, longestWord }: UsedCharacters): TexEncoding {
  const uses = (...codes: number[]) => codes.some((code) => widths.has(code))
  const usesRange = (first: number, last: number) => [...widths.keys()].some((code) => code >= first && code <= last)
  if (longestWord > 3) {
    if (new Set(widths.values()).size === 1) return "typewriter"
    return !usesRange(0x0b, 0x0f) && (usesRange(0x1b, 0x1f) || usesRange(0x80, 0xff)) ? "T1" : "OT1"
  }
  // In the font of large brackets, these codes are a pair, so they have the same width.
  const isPair = (code: number) => widths.get(code) === widths.get(code + 1)
  if ([0x00, 0x02].some((code) => uses(code) && !isPair(code))) return "OMS"
  return usesRange(0x30, 0x39) || uses(0x28, 0x2c, 0x2e, 0x2d) ? "OT1" : "OML"
}
