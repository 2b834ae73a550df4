// Old documents are in encodings that lack most characters. Both the editor and the compiler tell the user which.

import { characterCodes } from "#common/encoding/codes.ts"

/** Whether LaTeX can read a character from a source in this encoding. */
export function hasCharacter(encoding: string, character: string) {
  if (character <= "\x7F" || encoding === "utf-8") return true
  const code = characterCodes(encoding).get(character)
  // Decoders take "iso-8859-1" for an encoding of Windows that has more characters. LaTeX doesn't.
  return code !== undefined && !(encoding.startsWith("iso-") && code < 0xa0)
}

/** Whether the PDF visibly lacks a character. A byte order mark belongs only to UTF-8, and nobody sees it. */
export const isLackingCharacter = (encoding: string, character: string) =>
  character !== "\uFEFF" && !hasCharacter(encoding, character)

/** The part of a line that TeX reads. */
export const withoutComment = (line: string) => /^(?:[^%\\]|\\.?)*/su.exec(line)?.[0] ?? ""
