// Reduces texts to what stays the same when they are printed.

/** The letters and digits, without case and accents. */
export const lettersOf = (text: string) => foldLetters(text).replace(/[^\p{L}\d]/gu, "")

/** Unicode doesn't decompose these letters. Metadata has Greek ones often in Latin: "a-pinene", "LaTeX2e". */
const SIMPLE_LETTERS = new Map(
  ["łl", "øo", "đd", "ıi", "αa", "βb", "γg", "δd", "εe", "κk", "λl", "μm", "ωo"].map(([from, to]) => [from!, to!])
)

export const withoutAccents = (text: string) => text.normalize("NFKD").replace(/\p{M}/gu, "")

export const foldLetters = (text: string) =>
  withoutAccents(text)
    .toLowerCase()
    .replace(/[łøđıα-ω]/g, (letter) => SIMPLE_LETTERS.get(letter) ?? letter)
