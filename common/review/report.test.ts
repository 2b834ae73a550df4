/*
 * Follows one deliberately uneven report through both stages: first into the model with its scores
 * and ordered dimensions, then into the complete Markdown text. Smaller inputs cover reports
 * without the known structure, empty ones, and what counts as content. The tests share the fixture
 * without changing it, so an edit to it affects the expected model and the expected text alike.
 */
import { expect, test } from "vitest"
import { reviewMarkdown } from "#common/review/markdown.ts"
import { reviewHasContent, reviewReportModel } from "#common/review/report.ts"

/**
 * "constructor" is also the name of an inherited property, so lookups by key must not find that
 * one. "extra" has a score but no reviewer, and "novelty" a reviewer but no score.
 */
const report = {
  final_synthesis: { summary: "总体可行，须补实验。", internal_id: "x-1" },
  score_summary: {
    display_total_score: "7.5",
    display_max_score: 10,
    total_score: 75,
    max_score: 100,
    dimensions: [
      { key: "extra", label: "图|表", score: 3, max_score: 5 },
      { key: "methodology", display_score: 8, rationale: "方法清楚。" }
    ]
  },
  agents: {
    constructor: "评审人只写了一段话。",
    methodology: {
      synthesis: { summary: "样本偏少。", issues: [{ title: "样本量", suggestion: ["增至 60 例"] }, "缺少对照组"] },
      issues: ["旧意见"],
      section_critiques: { comment: "第三节过长" }
    },
    novelty: { strengths: "问题新。", literature: [] }
  },
  tool_calls: [{ tool: "检索", query: "熵" }]
}

test("the model of a report contains the known dimensions first, and scores with their own maximum", () => {
  const { score, dimensions } = reviewReportModel(report)
  // The text "7.5" becomes a number and keeps the displayed maximum 10. The raw pair 75 and 100 is
  // ignored.
  expect(score).toEqual({ value: 7.5, max: 10 })
  // Known dimensions come in the order of their names' map, so "novelty" precedes "methodology".
  // Then follow the other reviewers, and last the keys found only in score rows.
  expect(dimensions.map(({ key, label, score: { value, max } }) => [key, label, value, max])).toEqual([
    ["novelty", "创新性", undefined, undefined],
    ["methodology", "研究方法", 8, undefined],
    ["constructor", "constructor", undefined, undefined],
    ["extra", "图|表", 3, 5]
  ])
  // The issues inside the synthesis win, so "旧意见" is gone.
  expect(dimensions[1]).toMatchObject({ rationale: "方法清楚。", issues: [{ title: "样本量" }, "缺少对照组"] })
  // Without a synthesis, the reviewer's whole result takes its place.
  expect(dimensions.map(({ synthesis }) => synthesis)).toMatchObject([
    { strengths: "问题新。" },
    { summary: "样本偏少。" },
    "评审人只写了一段话。",
    {}
  ])
})

test("a report is exported as Markdown, with members without a heading in the raw result", () => {
  // The separator is removed by the split, which is why the first part ends with an opened
  // "<details>".
  const [head, raw] = reviewMarkdown("p-1", report).split("<summary>完整原始结果（含评分原始值与技术记录）</summary>")
  expect(head).toBe(`# Orrinford深入审稿报告

项目编号：p-1

本报告从已有深入审稿结果本地导出，不包含其他评审标签页，也未重新审稿。

## 综合评分

7.5 / 10

| 评审维度 | 评分 |
| --- | --- |
| 创新性 | 未评分 |
| 研究方法 | 8 |
| constructor | 未评分 |
| 图\\|表 | 3 / 5 |

## 综合意见

**摘要**

总体可行，须补实验。

## 创新性

**优点**

问题新。

## 研究方法

**摘要**

样本偏少。

### 1. 样本量

**修改建议**

- 增至 60 例

### 2. 评审意见

缺少对照组

### 评分依据

方法清楚。

### 分章节意见

**意见**

第三节过长

## constructor

评审人只写了一段话。

## 图|表

<details>
<summary>工具调用记录（展开查看）</summary>

**工具**

检索

**检索词**

熵

</details>

<details>
`)
  expect(raw).toBe(`\n\n\`\`\`\`json\n${JSON.stringify(report, null, 2)}\n\`\`\`\`\n\n</details>\n`)
})

test("a report without the known structure is exported with its own members, and an empty one is refused", () => {
  // The expected text runs up to "<details>", which proves that `id` left nothing in between.
  expect(reviewMarkdown("p", { summary: "只有摘要", id: 1 })).toContain(
    "重新审稿。\n\n**摘要**\n\n只有摘要\n\n<details>"
  )
  for (const empty of [{}, [], null, undefined, "文本"]) expect(() => reviewMarkdown("p", empty)).toThrow("未生成报告")
})

test("blank and empty values have no content, however deep; zero and false have", () => {
  expect([null, undefined, " ", [], {}, [{ a: [""] }]].some(reviewHasContent)).toBe(false)
  expect([0, false, "x", { a: [0] }].every(reviewHasContent)).toBe(true)
})
