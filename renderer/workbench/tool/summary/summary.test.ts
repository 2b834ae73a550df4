/*
 * Checks what the user reads for a finished call, from the parsed output to the localized text.
 * Each case goes through `summarizeTool`, so it covers the choice of the summarizer as well as the
 * formatting of values and labels. The summary is flattened to a list of lines, which is compared
 * as a whole: a missing, extra or reordered line fails the case.
 */
import { expect, test } from "vitest"
import { summarizeTool } from "#renderer/workbench/tool/summary/summary.ts"

/**
 * Puts fields first, then items, total and note. Undefined parts are left out, so a case without a
 * total or note doesn't mention them; an empty string would stay and fail the comparison. The
 * locale is fixed, hence the Simplified Chinese in the expected lines.
 */
function lines(tool: string, output: unknown) {
  const { fields, items, total, note } = summarizeTool(`quorvel_${tool}`, output, "zh-Hans")
  return [...fields.map(({ label, value }) => `${label}=${value}`), ...items, total, note].filter(
    (line) => line !== undefined
  )
}

/**
 * `a.tex` occurs twice with different states: a pending batch must name it once, a resolved one
 * twice. `b.tex` has no status and must read as resolved.
 */
const edits = [{ path: "a.tex", status: "accepted" }, { path: "a.tex", status: "stale" }, { path: "b.tex" }]
/**
 * Has the form that `isMeaningful` rejects, so it must not appear even under a field with a label,
 * such as `name`.
 */
const uuid = "0b0e7c1c-52a1-4b55-9a6e-0d6c1f0a7e11"

// The columns are the name of the case, the tool without its prefix, the output and the expected
// lines. The lines are `unknown` because `total` stays a number: the page of a list expects 40,
// not "40".
test.each<[string, string, unknown, unknown[]]>([
  ["a read without details", "latex_edit", { ok: true }, ["状态=读取完成"]],
  [
    "a replayed batch",
    "latex_edit",
    { pending: true, replayed: true, edits },
    ["状态=建议已提交", "a.tex", "b.tex", "已返回原批次，没有重复创建建议。"]
  ],
  [
    "a batch that was partly applied",
    "latex_edit",
    { pending: false, edits, message: "部分修改未能应用" },
    ["状态=该批建议已处理", "a.tex · 已接受", "a.tex · 已失效", "b.tex · 已处理", "部分修改未能应用"]
  ],
  [
    "a refusal",
    "latex_edit",
    { ok: false, pending: true, details: { issues: [{ path: "0.path", message: "太长" }] } },
    ["状态=操作未完成", "原因=请核对参数后重试", "0.path：太长"]
  ],
  [
    "several reads, one of which fails",
    "latex_edit",
    {
      ok: true,
      results: [
        { operation: "find_latex_text", result: { matches: [{ path: "章/一.tex", line: 3 }, {}], truncated: true } },
        { operation: "read_latex_file", result: { ok: false, message: "没有这个文件" } },
        { operation: "list_bib_keys", result: { keys: ["li2020", { key: "wang" }, 5] } }
      ]
    },
    [
      "命中=2 处（结果已裁剪）",
      "状态=操作未完成",
      "原因=没有这个文件",
      "数量=3",
      "章/一.tex:3",
      "LaTeX",
      "li2020",
      "wang",
      "结果已裁剪，请缩小范围或分段读取。"
    ]
  ],
  [
    "papers, with one source that could not be searched",
    "papers",
    {
      completed: false,
      sources: [
        { source: "arxiv", items: [{ title: "城市热岛", venue: "arXiv (preprint)", year: 2024 }, { title: "绿地" }] },
        { source: "pubmed", items: [], error: "请检查网络" }
      ],
      total: 2
    },
    ["PubMed=没有检索，请检查网络", "城市热岛 · arXiv (preprint) · 2024", "绿地", 2]
  ],
  [
    "an import without all files, whose note is for the model",
    "latex_import",
    {
      imported: false,
      missing_files: [{ target: "图1" }, { target: "图1" }],
      outside_references: [{ target: "../a" }],
      note: "传 allow_incomplete"
    },
    ["已导入=否", "缺少的文件=图1，../a"]
  ],
  ["an unconfirmed creation", "lambrek_create", { title: "综述" }, ["状态=创建结果待核对", "标题=综述"]],
  [
    "an edit by a removed tool",
    "word_edit",
    { pending: true, block_ids: ["a"], results: [{ result: { blocks: [{ caption: "图 1" }] } }] },
    ["状态=修改已保存，等待审阅", "修改块数=1", "图 1"]
  ],
  [
    "ids and signed URLs are left out",
    "action",
    { job_id: "j1", name: uuid, status: "Queued", detail: "HTTPS://x/?sig=1", title: " ", usage: { charged_coins: 3 } },
    ["状态=排队中", "说明=已生成链接", "本次实扣Varnet币=3"]
  ],
  [
    "an export",
    "export",
    { destination: "/稿.pdf", size: 1536, path: "/稿.pdf", bytes: 1536 },
    ["保存到=/稿.pdf", "大小=1.5 KB"]
  ],
  ["a small file", "action", { size: 1023 }, ["大小=1023 字节"]],
  [
    "a page of a list",
    "action",
    { items: [{ title: "绿地" }, { key: 2024, docs: 3 }, { id: uuid }], total: 40 },
    ["绿地", "2024 · 3 项记录", "第 3 项", 40]
  ],
  ["a list without a record around it", "action", [{ id: uuid, status: "failed" }], ["失败", 1]],
  ["a text that isn't JSON", "action", "稍后再试", ["稍后再试"]]
])("%s", (_, tool, output, expected) => {
  expect(lines(tool, output)).toEqual(expected)
})
