// Exports the report of a manuscript review as Markdown.

import { isRecord, recordOf } from "#common/json.ts"
import { reviewHeadings } from "#common/review/names.ts"
import {
  type ReviewDimension,
  reviewHasContent,
  reviewRemarks,
  reviewReportModel,
  type ReviewScore
} from "#common/review/report.ts"

/**
 * Four backticks, because three of them in a report's text can't close such a block.
 */
const FENCE = "````"
/** Members whose content the scores and headings of the report already show. */
const SKIPPED = new Set(["agent", "key", "score", "raw_score", "max_score", "tool_calls"])

/**
 * Text, null and lists count as an empty record here and are refused like `{}`. The parts are
 * lists of lines that are joined only at the end, so an empty string becomes a blank line.
 */
export function reviewMarkdown(projectID: string, value: unknown) {
  const report = recordOf(value)
  if (Object.keys(report).length === 0) throw new Error("当前没有已发布的深入审稿结果，未生成报告；不会重新提交审稿")
  return [
    ...paragraph("# Orrinford深入审稿报告"),
    ...paragraph(`项目编号：${projectID}`),
    ...paragraph("本报告从已有深入审稿结果本地导出，不包含其他评审标签页，也未重新审稿。"),
    ...formatted(report),
    ...collapsedLines("完整原始结果（含评分原始值与技术记录）", [
      `${FENCE}json`,
      JSON.stringify(report, null, 2),
      ...paragraph(FENCE)
    ])
  ].join("\n")
}

/** Returns the lines of the report's body. */
function formatted(value: unknown): string[] {
  const report = recordOf(value)
  const { overview, score, dimensions } = reviewReportModel(report)
  // Without dimensions and an overview, the report's own members are printed under their headings.
  // Otherwise, members outside the model appear only in the raw result, apart from the tool calls.
  const isStructured = dimensions.length > 0 || reviewHasContent(overview)
  return [
    ...(score.value === undefined ? [] : [...paragraph("## 综合评分"), ...paragraph(scoreText(score))]),
    ...scoreTable(dimensions),
    ...headedLines("## 综合意见", overview),
    ...dimensions.flatMap(dimensionLines),
    ...(isStructured ? [] : sections(report)),
    ...(reviewHasContent(report["tool_calls"])
      ? collapsedLines("工具调用记录（展开查看）", sections(report["tool_calls"]))
      : [])
  ]
}

/** Returns the lines of any part of a report. */
function sections(value: unknown): string[] {
  // Reached for a null inside a list, since `headedLines` drops members without content before it
  // calls this.
  if (value === undefined || value === null) return paragraph("未提供")
  // Nested lists are flattened: `["a", ["b"]]` gives "- a" and "- b" on the same level.
  if (Array.isArray(value)) return value.flatMap((item) => (isPlain(item) ? paragraph(`- ${item}`) : sections(item)))
  if (isPlain(value)) return paragraph(String(value))
  return Object.entries(value).flatMap(([name, member]) => {
    // A member without a heading is dropped with everything below it, even if a deeper member has
    // a heading.
    const heading = SKIPPED.has(name) ? undefined : reviewHeadings.get(name)
    return heading ? headedLines(`**${heading}**`, member) : []
  })
}

function scoreTable(dimensions: readonly ReviewDimension[]) {
  // Also true for an empty list, so a report without dimensions gets no table.
  if (dimensions.every(({ score }) => score.value === undefined)) return []
  // A bare "|" in a label would start another cell.
  const rows = dimensions.map(({ label, score }) => `| ${label.replaceAll("|", "\\|")} | ${scoreText(score)} |`)
  return ["| 评审维度 | 评分 |", "| --- | --- |", ...rows, ""]
}

/**
 * `sections` is renamed because the body calls the function of that name. The issues have their
 * own headings, so `reviewRemarks` removes them from the synthesis first.
 */
function dimensionLines({ label, synthesis, issues, rationale, sections: parts, ...members }: ReviewDimension) {
  return [
    ...paragraph(`## ${label}`),
    ...sections(reviewRemarks(synthesis)),
    ...issues.flatMap(issueLines),
    ...headedLines("### 评分依据", rationale),
    ...headedLines("### 分章节意见", parts),
    ...headedLines("### 图表意见", members.figures),
    ...headedLines("### 参考文献", members.literature)
  ]
}

/**
 * The title is taken out so that it isn't repeated below its heading. An issue that is only text
 * gets the general heading and becomes the body. Numbers start at 1 in each dimension.
 */
function issueLines(issue: unknown, index: number) {
  const { title, ...rest } = recordOf(issue)
  const heading = paragraph(`### ${index + 1}. ${typeof title === "string" ? title : "评审意见"}`)
  return [...heading, ...sections(isRecord(issue) ? rest : issue)]
}

function scoreText({ value, max }: ReviewScore) {
  if (value === undefined) return "未评分"
  return max === undefined ? `${value}` : `${value} / ${max}`
}

const isPlain = (value: unknown) => value !== null && typeof value !== "object"

const paragraph = (text: string) => [text, ""]

const headedLines = (heading: string, value: unknown) =>
  reviewHasContent(value) ? [...paragraph(heading), ...sections(value)] : []

/**
 * The blank line after the summary lets Markdown inside the HTML element be rendered.
 */
const collapsedLines = (summary: string, lines: string[]) => [
  "<details>",
  ...paragraph(`<summary>${summary}</summary>`),
  ...lines,
  ...paragraph("</details>")
]
