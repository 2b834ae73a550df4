// Writes cited sources as plain text, for use outside of the window.

import { citationLabel, type CitationSource, replaceMarkdownCitations } from "#renderer/content/citation/source.ts"

/**
 * Replaces the codes in an answer by the numbers that the window shows, and lists their sources below it. The text
 * itself says what the others are.
 */
export function withReferences(text: string, cited: readonly CitationSource[]) {
  const references = new Set<string>()
  const numbered = replaceMarkdownCitations(text, cited, (source, page) => {
    const number = cited.indexOf(source) + 1
    references.add(referenceTo(source, number))
    return `[${citationLabel(number, page)}]`
  })
  return [numbered, [...references].join("\n")].filter(Boolean).join("\n\n")
}

export function referenceTo({ authors, title, source, year, url }: CitationSource, number: number) {
  const parts = [authors, title, [source, year].filter(Boolean).join(", "), url]
  return `[${number}] ${parts.filter(Boolean).join(". ")}`
}
