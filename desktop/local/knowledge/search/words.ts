// Splits texts and queries into words for the index. Each Chinese character is a word, so any part of a text can be
// found.

import type { SearchQuery } from "#common/search/query.ts"
import { joinScripts, withoutNotes } from "#common/search/scripts.ts"

const SINGLE_CHARACTER_WORD = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/gu

export const toIndexText = (text: string) =>
  `${joinScripts(text)}\n${withoutNotes(text)}`.normalize("NFKC").replace(SINGLE_CHARACTER_WORD, " $& ")

/** The FTS5 query. If phrases are quoted, one of them is required, and the others only affect the ranking. */
export const toFtsQuery = ({ phrases, quoted }: SearchQuery) =>
  quoted.length > 0 ? `(${anyOf(quoted)}) AND (${anyOf(phrases)})` : anyOf(phrases)

/** In FTS5, text in quotes can't contain operators, and empty quotes match nothing. */
const anyOf = (phrases: readonly string[]) =>
  phrases.map((phrase) => `"${toIndexText(phrase).replaceAll('"', " ")}"`).join(" OR ") || '""'
