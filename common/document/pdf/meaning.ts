// Detects pages of a PDF whose fonts have codes without a meaning. Their text has to be recognised from the picture, like
// that of a scan.

/** Characters that no text contains. Some fonts of formulas have a few. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const CONTROL_CHARACTERS = /[\x00-\x08\x0b-\x1f\x7f-\x9f\ufffd]/g
const MAX_CONTROL_CHARACTERS = 0.05
/** Letters without a meaning are mostly capitals or stand alone. A table of numbers has few letters. */
const READABLE = /\p{Ll}{2,}|\p{Lo}+|\p{N}+/gu
const MIN_READABLE = 0.2
/** Unknown letters within words. */
const MISSING_LETTERS = /(?<=\p{L})[\x7f-\x9f\ufffd]+|[\x7f-\x9f\ufffd]+(?=\p{L})/gu
const MAX_MISSING_LETTERS = 0.05
/** Accented capitals within words come from the codes of another alphabet, such as "eÐnai" for "είναι". */
const ACCENTED_CAPITALS = /(?<=\p{Ll})[À-Þ](?=\p{Ll})/gu
const MAX_ACCENTED_CAPITALS = 0.02
/** Those of Chinese characters are also signs beside letters: "ºÍÈËµÄ". Other texts have "¬A", "¿Cómo" and "«oui»". */
const MISPLACED = /(?<=[\p{Ll}ªº])[À-ÖØ-Þ]|[À-ÖØ-Þ](?=[à-öø-þ])|(?<=[\p{L}¡-¿])[¢-¦ªº¶]|[¢-¦ªº¶](?=\p{L})/gu
const MAX_MISPLACED = 0.05
/** Letters of rare scripts. A page with many of these blocks is Chinese text whose font has no table of characters. */
const RARE_LETTERS = /[\u0500-\u1cff\u2c00-\u2fff\u3100-\u4dff\ua000-\uabff\ue000-\uf8ff]/g
const MAX_RARE_BLOCKS = 9
/** Words and numbers. Even pages of formulas and program code consist of them for more than half. */
const WORDS = /(?<!\p{L})(?:\p{L}\p{Ll}+|[A-Z]{2,})(?!\p{L})|\p{Lo}+|\p{N}+/gu
const MIN_WORDS = 0.45
const MIN_LENGTH = 20

/** The codes of a font are uncertain if they only may be those of TeX. */
export function isMeaningless(text: string, isUncertain: boolean) {
  const { length } = text.replace(/\s/g, "")
  const shareOf = (pattern: RegExp) => (text.match(pattern)?.join("").length ?? 0) / length
  if (length < MIN_LENGTH) return false
  const rareBlocks = new Set(text.match(RARE_LETTERS)?.map((letter) => letter.charCodeAt(0) >> 8))
  if (rareBlocks.size > MAX_RARE_BLOCKS) return true
  if (isUncertain && shareOf(WORDS) < MIN_WORDS) return true
  if (shareOf(MISSING_LETTERS) > MAX_MISSING_LETTERS) return true
  if (shareOf(ACCENTED_CAPITALS) > MAX_ACCENTED_CAPITALS) return true
  if (shareOf(MISPLACED) > MAX_MISPLACED) return true
  return shareOf(CONTROL_CHARACTERS) > MAX_CONTROL_CHARACTERS && shareOf(READABLE) < MIN_READABLE
}
