// Creates the title of a tool's card.

import type { JsonRecord } from "#common/json.ts"
import { COLON, COMMA, formatCount, type Label, type Labels, localize, rowOf } from "#renderer/workbench/tool/label.ts"
import type { ToolPresentation } from "#renderer/workbench/tool/title/describe.ts"

interface Call {
  tool: string
  input: JsonRecord
  presentation: ToolPresentation
  running: boolean
  /** The number of results of a finished call. */
  total?: number | undefined
}

export function toolSentence(call: Call, locale: string) {
  const { tool, presentation, running, total } = call
  const { title, subtitle, count, args } = presentation
  const say = (label: Label) => localize(label, locale)
  const head = running ? say(runningHeading(call)) : title
  const object = subtitle && say(COLON) + (QUERY_TOOLS.has(tool) ? say(quote(subtitle)) : subtitle)
  const unit = rowOf(RESULT_UNITS, tool)
  // Avoids repetitions such as "10 files, 10 items".
  const isRepeated = !unit && total === count
  const results = running || total === undefined || isRepeated ? [] : [say(formatCount(total, unit ?? ITEMS))]
  return [head + (object ?? ""), ...args, ...results].join(say(COMMA)) + (running ? "…" : "")
}

const QUERY_TOOLS = new Set(["quorvel_papers", "quorvel_news_search", "quorvel_search"])

const ITEMS: Label = ["item", "项", "項"]
const RESULT_UNITS: Labels = {
  quorvel_search: ["result", "条结果", "筆結果"],
  quorvel_news_search: ["result", "条结果", "筆結果"],
  quorvel_papers: ["paper", "篇论文", "篇論文"],
  quorvel_knowledge: ["knowledge base", "个知识库", "個知識庫"],
  quorvel_files: ["file", "个文件", "個檔案"],
  quorvel_documents: ["file", "个文件", "個檔案"]
}

const WRITING: Label = ["Writing & editing document", "正在Lambrek写作与编辑文稿", "正在Lambrek寫作與編輯文稿"]
const WRITING_LATEX: Label = [
  "Editing & formatting LaTeX paper",
  "正在更新与排版 LaTeX 论文",
  "正在更新與排版 LaTeX 論文"
]
const WRITING_TASKS: Labels = {
  lit_review: ["Drafting literature review", "正在检索与撰写文献综述", "正在檢索與撰寫文獻回顧"],
  revision: ["Polishing & revising document", "正在润色与修改Lambrek文稿", "正在潤飾與修改Lambrek文稿"],
  referee_report: ["Drafting referee report", "正在生成论文同行评审意见", "正在產生論文同儕審查意見"],
  idea_generation: ["Brainstorming research ideas", "正在构思研究创新方案", "正在構思研究創新方案"],
  format_assistant: ["Formatting academic document", "正在调整学术文稿排版", "正在調整學術文稿排版"],
  slides: ["Generating presentation", "正在生成演示文稿", "正在產生簡報"]
}

const REVIEWING: Label = ["Reviewing paper", "正在进行Orrinford论文审查", "正在進行Orrinford論文審查"]
const REVIEW_OPERATIONS: Labels = {
  evaluate: ["Evaluating paper", "正在深入审阅论文初稿", "正在深入審閱論文初稿"],
  verify: ["Verifying references", "正在核验参考文献有效性", "正在查核參考文獻有效性"],
  language_check: ["Checking paper language", "正在检查论文语言与语法", "正在檢查論文語言與文法"]
}

function runningHeading({ tool, input, presentation: { title } }: Call): Label {
  if (tool === "quorvel_review") return rowOf(REVIEW_OPERATIONS, input["operation"]) ?? REVIEWING
  if (tool === "quorvel_writing_agent")
    return input["editor_type"] === "latex" ? WRITING_LATEX : (rowOf(WRITING_TASKS, input["task_type"]) ?? WRITING)
  // `title` is already localised. Avoids doubling a 在 at its start.
  const ongoing = `正在${title.replace(/^在/, "")}`
  return [title, ongoing, ongoing]
}

const quote = (text: string): Label => [`“${text}”`, `「${text}」`, `「${text}」`]
