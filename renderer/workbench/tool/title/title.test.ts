import { expect, test } from "vitest"
import type { JsonRecord } from "#common/json.ts"
import { describeQuorvelTool } from "#renderer/workbench/tool/title/describe.ts"
import { toolSentence } from "#renderer/workbench/tool/title/sentence.ts"

function sentence(name: string, input: JsonRecord, { running = false, locale = "zh-Hans", total = -1 } = {}) {
  const tool = `quorvel_${name}`
  const presentation = describeQuorvelTool(tool, input, locale)
  return (
    presentation && toolSentence({ tool, input, presentation, running, total: total < 0 ? undefined : total }, locale)
  )
}

const edit = (...names: string[]) => ({
  active_path: "main.tex",
  operations: names.map((operation) => ({ operation, arguments: { pattern: "绿地" } }))
})
const search = { query: "图神经网络", collection_ids: ["a", "b"] }

test.each<[string, JsonRecord, string | undefined]>([
  ["browser", { action: "wait_verification" }, "等待你完成网页验证"],
  ["browser", { action: "constructor", url: "https://example.org:8443/a?b" }, "操作研究浏览器：example.org:8443"],
  ["documents", { page: "1" }, "浏览知识库文件"],
  ["documents", { page: 3 }, "浏览知识库文件：第 3 页"],
  ["public_download", { path: "C:\\文献\\甲.pdf", format: "markdown" }, "下载基础库 PDF：甲.pdf，Markdown，传输额度"],
  ["read_spreadsheet", { sheet: "𠮷".repeat(30) }, `读取表格，${"𠮷".repeat(23)}…`],
  ["upload", { paths: ["/a/one.docx", 7, "b", "c"] }, "上传文件到Quorvel：one.docx 等 3 个文件"],
  ["upload", { paths: ["."] }, "上传文件到Quorvel：项目文件夹"],
  ["latex_create", { title: "绿地" }, "新建 LaTeX 项目：绿地"],
  ["latex_edit", edit("find_latex_text", "find_latex_text"), "搜索 LaTeX：绿地，2 个操作"],
  ["latex_edit", edit("find_latex_text", "read_latex_file"), "读取 LaTeX：main.tex，2 个操作"],
  ["latex_edit", edit("withdraw_latex_pending_edits"), "撤回建议：main.tex"],
  ["latex_edit", edit("read_latex_file", "insert_latex_text"), "LaTeX 操作：main.tex，2 个操作"],
  ["latex_edit", { operations: "全部" }, "LaTeX 操作"],
  ["export", { name: "latex.pdf", destination: "~/稿/终稿.pdf" }, "导出 PDF：终稿.pdf"],
  [
    "action",
    { name: "writing.image_generate", parameters: { prompt: "绿地\n剖面" } },
    "生成图片：绿地 剖面，消耗Varnet币"
  ],
  ["action", { name: "latex.unknown", parameters: { path: "a.tex" } }, "调用Quorvel能力：a.tex"],
  ["future", {}, undefined]
])("the title of a finished %s with %j", (name, input, expected) => {
  expect(sentence(name, input)).toBe(expected)
})

test.each<[string, JsonRecord, string]>([
  ["search", search, "正在检索知识库：「图神经网络」，2 个知识库…"],
  ["writing_agent", { editor_type: "latex", task_type: "slides" }, "正在更新与排版 LaTeX 论文…"],
  ["review", { operation: "verify" }, "正在核验参考文献有效性…"],
  ["lambrek_create", { title: "综述" }, "正在Lambrek新建文稿：综述…"]
])("the title of a running %s", (name, input, expected) => {
  expect(sentence(name, input, { running: true, total: 5 })).toBe(expected)
})

test.each([
  ["en", "Search knowledge bases: “图神经网络”, 2 knowledge bases, 1 result"],
  ["zh-Hant", "檢索知識庫：「图神经网络」，2 個知識庫，1 筆結果"]
])("the title in the language %s, with the number of results", (locale, expected) => {
  expect(sentence("search", search, { locale, total: 1 })).toBe(expected)
})

test("the number of results is left out if the title already contains it", () => {
  const titles = [2, 1].map((total) => sentence("upload_progress", { task_ids: ["a", "b"] }, { total }))
  expect(titles).toEqual(["查询解析进度：2 个任务", "查询解析进度：2 个任务，1 项"])
  const paths = ["1 绿地.pdf", "2 热岛.pdf", "3 湿地.pdf"]
  const uploaded = [3, 1].map((total) => sentence("upload", { paths }, { total, locale: "en" })?.split(": ")[1])
  expect(uploaded).toEqual(["1 绿地.pdf +2", "1 绿地.pdf +2, 1 item"])
})
