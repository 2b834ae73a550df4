// Adds what was filled into a form, and remarks, to the text of a page.

import { entriesOf, insertEntries } from "#common/document/pdf/annotation/entries.ts"
import { type PageText, writeRemarks } from "#common/document/pdf/annotation/marks.ts"
import type { readAnnotations } from "#common/document/pdf/annotation/read.ts"

export async function writeAnnotations(
  { page, items, text, layOut }: PageText,
  { fields, remarks, signatures }: Awaited<ReturnType<typeof readAnnotations>>
) {
  const entries = entriesOf(fields.get(page.pageNumber) ?? [], signatures)
  const filled = entries.length > 0 ? insertEntries(items, entries) : items
  const filledText = filled === items ? text : layOut(filled)
  const ofPage = remarks.get(page.pageNumber)
  return ofPage ? await writeRemarks({ page, items: filled, text: filledText, layOut }, ofPage) : filledText
}
