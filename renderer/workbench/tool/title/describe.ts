// Describes a tool call based on its input.

import { capabilities, isCapabilityName } from "#common/cloud/capabilities.ts"
import { type JsonRecord, listOf, recordOf, textOf } from "#common/json.ts"
import { getFilename, getFilenameTruncated } from "#renderer/kit/path.ts"
import { firstText, latexKindOf, operationsOf, textsOf } from "#renderer/workbench/tool/call.ts"
import { formatCount, type Label, localize, rowOf, shorten } from "#renderer/workbench/tool/label.ts"
import {
  CAPABILITY_GROUP_LABELS,
  CAPABILITY_LABELS,
  EFFECT_LABELS
} from "#renderer/workbench/tool/title/capabilities.ts"
import {
  BROWSER_ACTION_LABELS,
  LATEX_KIND_LABELS,
  LOCAL_TOOL_LABELS,
  TOOL_LABELS
} from "#renderer/workbench/tool/title/tools.ts"

export interface ToolPresentation {
  /** Names the operation. */
  title: string
  /** The object of the operation: a file, a query, a host. */
  subtitle: string | undefined
  /** The number of items in the subtitle, if it mentions one. */
  count?: number | undefined
  args: string[]
}

/** Returns undefined for a tool without a title. */
export function describeQuorvelTool(
  tool: string,
  input: JsonRecord,
  locale: string,
  hasCloud = true
): ToolPresentation | undefined {
  const label = (hasCloud ? undefined : rowOf(LOCAL_TOOL_LABELS, tool)) ?? rowOf(TOOL_LABELS, tool)
  if (!label) return undefined
  const { title = label, subtitle, count, args = [] } = rowOf(DESCRIBERS, tool)?.(input) ?? {}
  const say = (words: Words) => (typeof words === "object" ? localize(words, locale) : words || undefined)
  return {
    title: localize(title, locale),
    subtitle: say(subtitle),
    count,
    args: args.flatMap((words) => say(words) ?? [])
  }
}

type Words = Label | string | undefined
type Description = { title?: Label | undefined; subtitle?: Words; count?: number | undefined; args?: Words[] }

const describeByTitle = ({ title }: JsonRecord) => ({ subtitle: shortText(title) })
const describeByQuery = ({ query }: JsonRecord) => ({ subtitle: shortText(query) })
const describeByPaths = ({ paths }: JsonRecord) => describeFiles(textsOf(paths))

const DESCRIBERS: Record<string, (input: JsonRecord) => Description> = {
  quorvel_action: describeCapability,
  quorvel_export: describeCapability,
  quorvel_ecosystem: ({ group }) => ({ subtitle: rowOf(CAPABILITY_GROUP_LABELS, group) }),
  quorvel_latex_create: (parameters) => describeCapability({ name: "latex.create", parameters }),
  quorvel_latex_edit: describeLatexNative,
  quorvel_latex_import: ({ source }) => ({ subtitle: fileName(source) }),
  quorvel_browser: ({ action, url }) => ({
    title: rowOf(BROWSER_ACTION_LABELS, action),
    subtitle: URL.parse(textOf(url))?.host
  }),
  quorvel_lambrek_create: describeByTitle,
  quorvel_word_create: describeByTitle,
  quorvel_papers: describeByQuery,
  quorvel_news_search: describeByQuery,
  quorvel_search: ({ query, collection_ids }) => ({
    subtitle: shortText(query),
    args: [describeCount(collection_ids, ["knowledge base", "个知识库", "個知識庫"]).subtitle]
  }),
  quorvel_content: ({ doc_ids }) => describeCount(doc_ids, ["file", "个文件", "個檔案"]),
  quorvel_review_upload: describeByPaths,
  quorvel_writing_import: describeByPaths,
  quorvel_knowledge_upload: describeByPaths,
  quorvel_upload: describeByPaths,
  quorvel_upload_progress: ({ task_ids }) => describeCount(task_ids, ["task", "个任务", "個任務"]),
  quorvel_documents: ({ page }) => ({ subtitle: pageLabel(Number(page)) }),
  quorvel_download: ({ path, format }) => ({ subtitle: fileName(path), args: [formatName(format)] }),
  quorvel_public_download: ({ path, format }) => ({
    subtitle: fileName(path),
    args: [formatName(format), ["Transfer allowance", "传输额度", "傳輸額度"]]
  }),
  quorvel_read_spreadsheet: ({ path, sheet }) => ({ subtitle: fileName(path), args: [shortText(sheet, 24)] })
}

/** The parameters that can identify the target, best ones first. */
const SUBJECT_FIELDS = ["title", "name", "new_path", "path", "main_file", "query", "prompt", "caption"]

function describeCapability({ name, parameters, destination }: JsonRecord): Description {
  const subtitle =
    fileName(destination) || shortText(firstText(...SUBJECT_FIELDS.map((key) => recordOf(parameters)[key])))
  if (typeof name !== "string" || !isCapabilityName(name)) return { subtitle }
  return { title: CAPABILITY_LABELS[name], subtitle, args: [EFFECT_LABELS[capabilities[name].effect]] }
}

function describeLatexNative(input: JsonRecord): Description {
  const operations = operationsOf(input)
  const kind = latexKindOf(operations)
  const { pattern, path, bib_path } = operations[0]?.args ?? {}
  return {
    title: LATEX_KIND_LABELS[kind],
    subtitle: shortText(firstText(...(kind === "search" ? [pattern] : [path, bib_path]), input["active_path"])),
    args: operations.length > 1 ? [formatCount(operations.length, ["operation", "个操作", "個操作"])] : []
  }
}

function describeFiles(paths: string[]): Description {
  if (paths.length === 1 && /^\.[\\/]?$/.test(paths[0]!))
    return { subtitle: ["the project folder", "项目文件夹", "專案資料夾"] }
  if (paths.length < 2) return { subtitle: fileName(paths[0]) }
  const first = getFilenameTruncated(paths[0], 32)
  const count = paths.length
  return { subtitle: [`${first} +${count - 1}`, `${first} 等 ${count} 个文件`, `${first} 等 ${count} 個檔案`], count }
}

const shortText = (value: unknown, length?: number) => shorten(textOf(value), length)
const fileName = (path: unknown) => shortText(getFilename(textOf(path)))
const formatName = (format: unknown) => (format === "markdown" ? "Markdown" : undefined)
function describeCount(list: unknown, unit: Label): Description {
  const count = listOf(list).length
  return count > 0 ? { subtitle: formatCount(count, unit), count } : {}
}
const pageLabel = (page: number): Words => (page > 1 ? [`page ${page}`, `第 ${page} 页`, `第 ${page} 頁`] : undefined)
