// Reads the summaries of PubMed.

import { recordOf, withoutAbsent } from "#common/json.ts"
import { recordsOf, textOf } from "#desktop/cloud/answer.ts"
import type { PaperRow } from "#desktop/cloud/papers/public/paper.ts"

/** Returns the papers in the order of the ids. */
export function readPubmed(answer: unknown, ids: readonly string[]): PaperRow[] {
  const { error, result } = recordOf(answer)
  const { uids, ...summaries } = recordOf(result)
  if (error || !Array.isArray(uids) || !ids.every((id) => uids.includes(id)))
    throw new Error("PubMed 文献信息回执不完整")
  return ids.map((id) => {
    const summary = recordOf(summaries[id])
    const title = textOf(summary["title"])
    if (summary["error"] || summary["uid"] !== id || !title?.trim()) throw new Error("PubMed 文献条目异常")
    const [year] = /^\d{4}/.exec(textOf(summary["pubdate"]) ?? "") ?? []
    const doi = recordsOf(summary["articleids"]).find(({ idtype }) => idtype === "doi")
    return {
      id: `https://pubmed.ncbi.nlm.nih.gov/${id}/`,
      title,
      source: "pubmed",
      ...withoutAbsent({
        year: year ? Number(year) : undefined,
        venue: textOf(summary["fulljournalname"]) ?? textOf(summary["source"]),
        doi: textOf(doi?.["value"])
      }),
      authors: recordsOf(summary["authors"]).flatMap(({ name }) => textOf(name) ?? [])
    }
  })
}
