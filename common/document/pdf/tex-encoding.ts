// The codes of TeX's own fonts. Old PDFs have no other names for their characters.

/** The characters that a page uses of a font. */
interface UsedCharacters {
  /** The width of each code, in digits of the same size if that is known. */
  widths: ReadonlyMap<number, number>
  isRelative: boolean
  /** The length of the longest word. */
  longestWord: number
}

/**
 * Text in the original encoding and those for accented and Cyrillic letters, signs beside text, typewriter, and for
 * formulas: italic, signs, large signs and the two fonts of additional signs.
 */
export type TexEncoding = "OT1" | "T1" | "T2A" | "TS1" | "typewriter" | "OML" | "OMS" | "OMX" | "MSA" | "MSB"

const tableOf = (first: number, characters: string) =>
  characters.split(" ").map((character, index): [number, string] => [first + index, character])

const TEXT = [
  ...tableOf(0x00, "Γ Δ Θ Λ Ξ Π Σ Υ Φ Ψ Ω ff fi fl ffi ffl ı ȷ ` ´ ˇ ˘ ¯ ˚ ¸ ß æ œ ø Æ Œ Ø"),
  ...tableOf(0x5b, "[ “ ] ˆ ˙ ‘"),
  ...tableOf(0x7b, "– — ˝ ˜ ¨")
]
const ACCENTS_AND_QUOTES = tableOf(0x00, "` ´ ˆ ˜ ¨ ˝ ˚ ˇ ˘ ¯ ˙ ¸ ˛ ‚ ‹ › “ ” „ « » – —")
const ACCENTED_LETTERS: readonly [number, string][] = [
  ...tableOf(0x80, "Ă Ą Ć Č Ď Ě Ę Ğ Ĺ Ľ Ł Ń Ň Ŋ Ő Ŕ Ř Ś Š Ş Ť Ţ Ű Ů Ÿ Ź Ž Ż Ĳ İ đ §"),
  ...tableOf(0xa0, "ă ą ć č ď ě ę ğ ĺ ľ ł ń ň ŋ ő ŕ ř ś š ş ť ţ ű ů ÿ ź ž ż ĳ ¡ ¿ £"),
  [0xd7, "Œ"],
  [0xdf, "ẞ"],
  [0xf7, "œ"],
  [0xff, "ß"]
]
const CYRILLIC = Array.from({ length: 64 }, (_, index) => String.fromCharCode(0x410 + index)).join(" ")
const TABLES: Record<TexEncoding, ReadonlyMap<number, string>> = {
  OT1: new Map([...TEXT, [0x22, "”"], [0x27, "’"], [0x3c, "¡"], [0x3e, "¿"]]),
  T1: new Map([
    ...ACCENTS_AND_QUOTES,
    ...tableOf(0x19, "ı ȷ ff fi fl ffi ffl"),
    ...ACCENTED_LETTERS,
    [0x27, "’"],
    [0x60, "‘"],
    [0x7f, "-"]
  ]),
  T2A: new Map([
    ...ACCENTS_AND_QUOTES,
    ...tableOf(0x19, "ı ȷ ff fi fl ffi ffl"),
    [0x27, "’"],
    [0x60, "‘"],
    [0x9c, "Ё"],
    [0x9d, "№"],
    [0xbc, "ё"],
    ...tableOf(0xbd, "„ « »"),
    ...tableOf(0xc0, CYRILLIC)
  ]),
  TS1: new Map([
    ...tableOf(0x18, "← →"),
    [0x57, "Ω"],
    ...tableOf(0x84, "† ‡ ‖ ‰ • ℃ $ ¢ ƒ ₡ ₩ ₦ ₲ ₱ ₤ ℞ ‽ ⸘ ₫ ™ ‱ ¶ ฿ № ⁒ ℮ ◦ ℠"),
    [0xbb, "√"],
    [0xbf, "€"],
    [0xd6, "×"],
    [0xf6, "÷"]
  ]),
  typewriter: new Map([...tableOf(0x02, "^ ~"), ...tableOf(0x10, "“ ”"), ...tableOf(0x15, "– —"), ...ACCENTED_LETTERS]),
  OML: new Map([
    ...tableOf(0x00, "Γ Δ Θ Λ Ξ Π Σ Υ Φ Ψ Ω α β γ δ ϵ ζ η θ ι κ λ μ ν ξ π ρ σ τ υ ϕ χ ψ ω ε ϑ ϖ ϱ ς φ"),
    ...tableOf(0x3a, ". , < / > ⋆ ∂"),
    ...tableOf(0x5b, "♭ ♮ ♯ ⌣ ⌢ ℓ"),
    ...tableOf(0x7b, "ı ȷ ℘")
  ]),
  OMS: new Map([
    ...tableOf(0x00, "− · × ∗ ÷ ⋄ ± ∓ ⊕ ⊖ ⊗ ⊘ ⊙ ○ ∘ • ≍ ≡ ⊆ ⊇ ≤ ≥ ≼ ≽ ∼ ≈ ⊂ ⊃ ≪ ≫ ≺ ≻"),
    ...tableOf(0x20, "← → ↑ ↓ ↔ ↗ ↘ ≃ ⇐ ⇒ ⇑ ⇓ ⇔ ↖ ↙ ∝ ′ ∞ ∈ ∋ △ ▽ \u0338 ↦ ∀ ∃ ¬ ∅ ℜ ℑ ⊤ ⊥ ℵ"),
    ...tableOf(0x5b, "∪ ∩ ⊎ ∧ ∨ ⊢ ⊣ ⌊ ⌋ ⌈ ⌉ { } ⟨ ⟩ | ‖ ↕ ⇕ \\ ≀ √ ⨿ ∇ ∫ ⊔ ⊓ ⊑ ⊒ § † ‡ ¶ ♣ ♢ ♡ ♠")
  ]),
  OMX: new Map([
    ...tableOf(0x00, "( ) [ ] ⌊ ⌋ ⌈ ⌉ { } ⟨ ⟩ | ‖ / \\ ( ) ( ) [ ] ⌊ ⌋ ⌈ ⌉ { } ⟨ ⟩ / \\"),
    ...tableOf(0x21, ") [ ] ⌊ ⌋ ⌈ ⌉"),
    ...tableOf(0x30, "⎛ ⎞ ⎡ ⎤ ⎣ ⎦ ⎢ ⎥ ⎧ ⎫ ⎩ ⎭ ⎨ ⎬ ⎪ ⏐ ⎝ ⎠ ⎜ ⎟ ⟨ ⟩"),
    ...tableOf(0x46, "⨆ ⨆ ∮ ∮ ⨀ ⨀ ⨁ ⨁ ⨂ ⨂ ∑ ∏ ∫ ⋃ ⋂ ⨄ ⋀ ⋁ ∑ ∏ ∫ ⋃ ⋂ ⨄ ⋀ ⋁ ∐ ∐"),
    ...tableOf(0x68, "[ ] ⌊ ⌋ ⌈ ⌉ { } √ √ √ √ √ √ √")
  ]),
  MSA: new Map([
    ...tableOf(0x00, "⊡ ⊞ ⊠ □ ■ · ◊ ⧫ ↻ ↺ ⇌ ⇋ ⊟ ⊩ ⊪ ⊨ ↠ ↞ ⇇ ⇉ ⇈ ⇊ ↾ ⇂ ↿ ⇃ ↣ ↢ ⇆ ⇄ ↰ ↱"),
    ...tableOf(0x20, "⇝ ↭ ↫ ↬ ≗ ≿ ≳ ⪆ ⊸ ∴ ∵ ≑ ≜ ≾ ≲ ⪅ ⪕ ⪖ ⋞ ⋟ ≼ ≦ ⩽ ≶ ‵ − ≓ ≒ ≽ ≧ ⩾ ≷"),
    ...tableOf(0x40, "⊏ ⊐ ⊳ ⊲ ⊵ ⊴ ★ ≬ ▾ ▶ ◀ → ← ▵ ▴ ▿ ≖ ⋚ ⋛ ⪋ ⪌ ¥ ⇛ ⇚ ✓ ⊻ ⊼ ⩞ ∠ ∡ ∢ ∝"),
    ...tableOf(0x60, "⌣ ⌢ ⋐ ⋑ ⋓ ⋒ ⋏ ⋎ ⋋ ⋌ ⫅ ⫆ ≏ ≎ ⋘ ⋙ ⌜ ⌝ ® Ⓢ ⋔ ∔ ∽ ⋍ ⌞ ⌟ ✠ ∁ ⊺ ⊚ ⊛ ⊝")
  ]),
  MSB: new Map([
    ...tableOf(0x00, "≨ ≩ ≰ ≱ ≮ ≯ ⊀ ⊁ ≨ ≩ ≰ ≱ ⪇ ⪈ ⋠ ⋡ ⋨ ⋩ ⋦ ⋧ ≰ ≱ ⪵ ⪶ ⪹ ⪺ ⪉ ⪊ ≁ ≇ ╱ ╲"),
    ...tableOf(0x20, "⊊ ⊋ ⊈ ⊉ ⫋ ⫌ ⫋ ⫌ ⊊ ⊋ ⊈ ⊉ ∦ ∤ ∤ ∦ ⊬ ⊮ ⊭ ⊯ ⋭ ⋬ ⋪ ⋫ ↚ ↛ ⇍ ⇏ ⇎ ↮ ⋇ ∅ ∄"),
    ...tableOf(0x7d, "ℏ ℏ")
  ])
}

export const texCharacter = (code: number, encoding: TexEncoding) =>
  TABLES[encoding].get(code) ?? String.fromCharCode(code)

const CHARACTERS = new Map(Object.entries(TABLES).map(([encoding, table]) => [encoding, new Set(table.values())]))

/** Whether a font in this encoding has the character, so that it isn't a code for another one. */
export const hasCharacter = (character: string, encoding: TexEncoding) => CHARACTERS.get(encoding)!.has(character)

/** In digits, as all widths here. */
const SIGN_WIDTH = 1.556
const ARROW_WIDTH = 2
/** The codes of − and × in the font of signs, where they are equally wide. */
export const [MINUS, TIMES] = [0x00, 0x02] as const
/** The codes and widths of ∑ and ∫, which are letters in other fonts. */
const LARGE_SIGNS: readonly [code: number, width: number][] = [
  [0x50, 2.111],
  [0x52, 0.944],
  [0x58, 2.889],
  [0x5a, 1.111]
]

/**
 * The fonts don't tell their encoding. In formulas, there are no words. Returns undefined for fonts with codes of their
 * own, such as those that count the characters in the order in which they are used.
 */
export function texEncodingOf({ widths, isRelative, longestWord }: UsedCharacters): TexEncoding | undefined {
  const codes = [...widths.keys()]
  const uses = (...some: number[]) => some.some((code) => widths.has(code))
  const usesRange = (first: number, last: number) => codes.some((code) => code >= first && code <= last)
  const hasWidth = (code: number, width: number) => Math.abs(widths.get(code)! / width - 1) < 0.03
  const codesOf = (characters: RegExp) => codes.filter((code) => characters.test(String.fromCharCode(code)))
  const letters = codesOf(/[a-z]/i)
  const digits = codesOf(/\d/)
  const beyondAscii = codes.filter((code) => code >= 0x80)
  const isCounted = codes.filter((code) => code < 9).length === 9
  if (isCounted) return undefined
  // All characters of Chinese are as wide as two digits, and their codes say nothing.
  const isFullWidth = isRelative && codes.every((code) => hasWidth(code, ARROW_WIDTH))
  if (isFullWidth && codes.some((code) => code >= 0x40)) return undefined
  // No other language has more accented letters than plain ones.
  const accented = codes.filter((code) => code >= 0xc0)
  if (longestWord > 1 && letters.length < accented.length) return "T2A"
  // Only Vietnamese has so many accented letters, and an encoding of its own.
  if (beyondAscii.length > 40) return undefined
  if (letters.length > 2 && new Set([...widths.values()].map((width) => width.toFixed(3))).size === 1)
    return "typewriter"
  // T1 has dashes and ligatures at other codes than OT1, which has no accented letters.
  const hasNewCodes = uses(0x15, 0x16) || usesRange(0x1b, 0x1f) || usesRange(0x80, 0xff)
  const hasOldLigatures = usesRange(0x0b, 0x0f)
  const textEncoding = hasNewCodes && !hasOldLigatures ? "T1" : "OT1"
  if (longestWord > 3) return textEncoding
  if (letters.length * 2 < beyondAscii.length) return "TS1"
  if (isRelative) {
    if (digits.some((code) => hasWidth(code, 1))) return textEncoding
    if (digits.some((code) => hasWidth(code, SIGN_WIDTH))) return "MSA"
    if (LARGE_SIGNS.some(([code, width]) => uses(code) && hasWidth(code, width))) return "OMX"
    if (codes.some((code) => code < 0x30 && (hasWidth(code, SIGN_WIDTH) || hasWidth(code, ARROW_WIDTH)))) return "OMS"
  }
  // In the font of large brackets, these codes are a pair, so they have the same width.
  const isPair = (code: number) => widths.get(code) === widths.get(code + 1)
  if ([MINUS, TIMES].some((code) => uses(code) && !isPair(code))) return "OMS"
  const punctuation = codesOf(/[(,.-]/)
  return digits.length > 0 || punctuation.length > 0 ? textEncoding : "OML"
}
