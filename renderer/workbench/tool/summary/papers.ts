// Summarises a search for papers. The answer has a separate result for each source.

import { recordOf } from "#common/json.ts"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { firstText, recordsOf } from "#renderer/workbench/tool/call.ts"
import { localize, rowOf, shorten } from "#renderer/workbench/tool/label.ts"
import { summarizeGeneric } from "#renderer/workbench/tool/summary/generic.ts"
import { itemName } from "#renderer/workbench/tool/summary/value.ts"

const MAX_ITEMS = 12
const ITEM_LENGTH = 120
const SOURCE_NAMES: Record<string, string> = { arxiv: "arXiv", pubmed: "PubMed" }

export function summarizePapers(output: unknown, locale: string): ToolSummary {
  const sources = recordsOf(recordOf(output)["sources"])
  // An answer without results per source gets the generic summary.
  if (sources.length === 0) return summarizeGeneric(output, locale)
  // Papers are joined source by source, so beyond twelve the later sources are cut first. `total`
  // below still counts all that were received.
  const papers = sources.flatMap(({ items }) => recordsOf(items))
  // A source gets a row only if it reports an error; the others show through their papers.
  const fields = sources.flatMap(({ source, error }) => {
    const name = firstText(source) ?? ""
    const reason = firstText(error)
    const value = reason && localize(["not searched, ", "没有检索，", "沒有檢索，"], locale) + shorten(reason)
    return value ? { label: rowOf(SOURCE_NAMES, name) ?? name, value } : []
  })
  const items = papers.slice(0, MAX_ITEMS).map((paper, index) => {
    const { venue, year } = paper
    // `itemName` has already shortened the title to 60 characters, which leaves room for venue and
    // year. Missing ones leave no separator behind.
    return shorten([itemName(paper, index, locale), venue, year].filter(Boolean).join(" · "), ITEM_LENGTH)
  })
  return { fields, items, total: papers.length }
}
