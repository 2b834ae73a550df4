// Reads the report of a manuscript review. Models write these reports, so any member may be missing or have another
// type.

import { isRecord, type JsonRecord, recordOf } from "#common/json.ts"
import { reviewDimensionNames } from "#common/review/names.ts"

export interface ReviewScore {
  value: number | undefined
  max: number | undefined
}

export interface ReviewDimension {
  key: string
  label: string
  score: ReviewScore
  rationale: unknown
  /** An object, or a plain text if the reviewer has written only that. */
  synthesis: unknown
  issues: readonly unknown[]
  sections: unknown
  figures: unknown
  literature: unknown
  subScores: unknown
}

export interface ReviewReportModel {
  overview: unknown
  score: ReviewScore
  dimensions: readonly ReviewDimension[]
}

/** Members of a synthesis that repeat other members of the dimension. */
const SHOWN_APART = new Set(["issues", "score_rationale", "section_critiques", "figure_findings", "literature"])

export function reviewReportModel(value: unknown): ReviewReportModel {
  const report = recordOf(value)
  const summary = recordOf(report["score_summary"])
  const agents = recordOf(report["agents"])
  const rows = Array.isArray(summary["dimensions"]) ? summary["dimensions"].map(recordOf) : []
  const keys = new Set([...Object.keys(agents), ...rows.flatMap(({ key }) => (typeof key === "string" ? [key] : []))])
  const orderedKeys = [...reviewDimensionNames.keys()].filter((key) => keys.has(key))
  return {
    overview: report["final_synthesis"] ?? report["synthesis"],
    score: reviewScore(summary, true),
    dimensions: [...new Set([...orderedKeys, ...keys])].map((key) =>
      createDimension(
        key,
        Object.hasOwn(agents, key) ? agents[key] : undefined,
        rows.find((row) => row["key"] === key)
      )
    )
  }
}

/** A displayed score is combined with the displayed maximum, and a raw score with the raw maximum. */
export function reviewScore(value: unknown, isTotal = false): ReviewScore {
  const scores = recordOf(value)
  const displayed = reviewNumber(scores[isTotal ? "display_total_score" : "display_score"])
  if (displayed !== undefined) return { value: displayed, max: reviewNumber(scores["display_max_score"]) }
  return { value: reviewNumber(scores[isTotal ? "total_score" : "score"]), max: reviewNumber(scores["max_score"]) }
}

/** Models sometimes write numbers as text. */
function reviewNumber(value: unknown) {
  const number = typeof value === "string" && value.trim() ? Number(value) : value
  return typeof number === "number" && Number.isFinite(number) ? number : undefined
}

export function reviewHasContent(value: unknown): boolean {
  if (value === undefined || value === null) return false
  if (typeof value === "string") return value.trim() !== ""
  if (typeof value !== "object") return true
  return Object.values(value).some(reviewHasContent)
}

/** Returns the part of a dimension's synthesis that no other member repeats. */
export const reviewRemarks = (synthesis: unknown) =>
  isRecord(synthesis)
    ? Object.fromEntries(Object.entries(synthesis).filter(([name]) => !SHOWN_APART.has(name)))
    : synthesis

function createDimension(key: string, result: unknown, row: JsonRecord = {}): ReviewDimension {
  const agent = recordOf(result)
  const synthesis = recordOf(agent["synthesis"])
  const issues = synthesis["issues"] ?? agent["issues"]
  return {
    key,
    label: typeof row["label"] === "string" ? row["label"] : (reviewDimensionNames.get(key) ?? key),
    score: reviewScore(row),
    rationale: row["rationale"] ?? synthesis["score_rationale"],
    synthesis: reviewHasContent(synthesis) ? synthesis : (result ?? {}),
    issues: Array.isArray(issues) ? issues : [],
    sections: agent["section_critiques"],
    figures: agent["figure_findings"],
    literature: synthesis["literature"] ?? agent["literature"],
    subScores: row["sub_scores"]
  }
}
