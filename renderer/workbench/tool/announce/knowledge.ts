// Reads the passages that a search in the knowledge bases has returned.

import { isRecord, type JsonRecord, listOf, recordOf } from "#common/json.ts"
import type { KnowledgePassage, KnowledgeResults } from "#renderer/platform/event/tool.ts"
import { firstText, textsOf } from "#renderer/workbench/tool/call.ts"

const MAX_ITEMS = 20
const MAX_TEXT_LENGTH = 1000
const MAX_EXCERPT_LENGTH = 12_000

export function knowledgeResults(output: unknown, query: unknown): KnowledgeResults | undefined {
  const { items, total } = recordOf(output)
  if (!Array.isArray(items)) return undefined
  // The list is cut before unusable rows are dropped, so later rows don't fill the gaps and fewer
  // than 20 can remain.
  const passages = items.slice(0, MAX_ITEMS).filter(isRecord).map(passageOf)
  // A reported total is used only if it's a whole number from 0. For -1 or "40" the length of the
  // uncut list takes its place.
  return {
    query: shortText(query),
    items: passages.filter(({ title, excerpt }) => title || excerpt),
    total: Number.isSafeInteger(total) && Number(total) >= 0 ? Number(total) : items.length
  }
}

function passageOf(row: JsonRecord): KnowledgePassage {
  const fieldText = (...names: string[]) => shortText(...names.map((name) => row[name]))
  // The text is trimmed before it's measured, so surrounding blanks alone never mark an excerpt as
  // truncated.
  const text = firstText(row["content"], row["text"], row["chunk_text"], row["abstract"])?.trim() ?? ""
  const author = row["author"]
  // Numbers are converted separately below, because shortText accepts only strings and would turn
  // 2023 into "".
  const year = row["publish_year"] ?? row["year"]
  return {
    title: fieldText("title", "doc_name", "filename"),
    excerpt: text.slice(0, MAX_EXCERPT_LENGTH),
    truncated: text.length > MAX_EXCERPT_LENGTH,
    author: Array.isArray(author)
      ? textsOf(listOf(author))
          .map((name) => shortText(name))
          .join(", ")
      : shortText(author),
    source: fieldText("journal", "publisher", "source", "kb_name"),
    year: typeof year === "number" ? String(year) : shortText(year),
    identifier: fieldText("doi", "identifier", "source_doc_id", "doc_id")
  }
}

/**
 * Picks the first non-blank string and trims it before cutting. Without one, the result is "", so
 * callers needn't handle undefined.
 */
const shortText = (...values: unknown[]) =>
  firstText(...values)
    ?.trim()
    .slice(0, MAX_TEXT_LENGTH) ?? ""
