let segmenter: Intl.Segmenter | undefined

/** Splits a text into characters as a reader counts them. An emoji, for example, has several UTF-16 units. */
export function splitCharacters(text: string) {
  segmenter ??= new Intl.Segmenter()
  return Array.from(segmenter.segment(text), (part) => part.segment)
}

/**
 * Replaces characters that can't be seen, or that change the order of others, by their codes: "[U+202E]". Keeps spaces,
 * tabs, line breaks, and what selects the form of an emoji.
 */
export const revealCharacters = (text: string) =>
  text.replace(hiddenCharacter, (character) => {
    const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")
    return `[U+${code}]`
  })

const hiddenCharacter =
  /(?<!\p{Extended_Pictographic})\uFE0F|(?!\uFE0F)\p{Default_Ignorable_Code_Point}|[^\p{L}\p{M}\p{N}\p{P}\p{S} \t\n\u3000]/gu
