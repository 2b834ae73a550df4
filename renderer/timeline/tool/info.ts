// What a call is called, whichever card or group shows it.

import { type JsonRecord, listOf } from "#common/json.ts"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { canonicalTool, capitalize, inputPath, recordOf, textOf } from "#renderer/timeline/tool/call.ts"

interface ToolInfo {
  icon: IconName
  title: string
  subtitle?: string | undefined
}

export function getToolInfo(i18n: Translator, tool: string, input: JsonRecord = {}, metadata: JsonRecord = {}) {
  const describe = descriptions.get(canonicalTool(tool))
  const text = (name: string) => textOf(input[name])
  const [icon, title, subtitle] = describe?.({ ...i18n, input, metadata, text }) ?? ["mcp", writtenName(tool, metadata)]
  return { icon, title, subtitle: subtitle || undefined } satisfies ToolInfo
}

/** Models know a tool with a Chinese name by another one. */
export const writtenName = (tool: string, metadata: JsonRecord) => textOf(metadata["toolName"]) || tool

/** What a card that knows nothing of its tool shows of the input: one value as the subtitle, up to three as chips. */
export const inputLabel = (input: JsonRecord) => LABEL_KEYS.map((key) => textOf(input[key])).find(Boolean)

export const args = (input: JsonRecord = {}) =>
  chips(
    input,
    Object.keys(input).filter((key) => !LABEL_KEYS.includes(key))
  ).slice(0, 3)

export const chips = (input: JsonRecord, keys: readonly string[]) =>
  keys.flatMap((key) => {
    const value = input[key]
    const isPlain = typeof value === "string" || typeof value === "number" || typeof value === "boolean"
    return isPlain && value !== "" ? [`${key}=${value}`] : []
  })

/** Keeps the separator after the directory, unless the directory ends in one. */
export function relativizeProjectPath(path: string, directory?: string) {
  if (!directory || directory === "/" || directory === "\\") return path
  if (path === directory) return ""
  const separator = directory.includes("\\") ? "\\" : "/"
  const prefix = directory.endsWith(separator) ? directory : directory + separator
  return path.startsWith(prefix) ? path.slice(directory.length) : path
}

/** As the user knows it: from the project's folder, or whole when it lies outside. */
export function projectPath(path: string, directory: string) {
  const relative = relativizeProjectPath(path, directory)
  return relative === path ? path : relative.replace(/^[/\\]/, "")
}

const LABEL_KEYS = ["description", "query", "url", "filePath", "path", "pattern", "name"]

interface Call extends Translator {
  input: JsonRecord
  metadata: JsonRecord
  text: (inputName: string) => string
}

type Describe = (call: Call) => [icon: IconName, title: string, subtitle?: string]

const descriptions = new Map<string, Describe>(
  Object.entries({
    read: ({ t, input }) => ["glasses", t("ui.tool.read"), getFilename(inputPath(input))],
    list: ({ t, text }) => ["bullet-list", t("ui.tool.list"), getFilename(text("path"))],
    glob: ({ t, text }) => ["magnifying-glass-menu", t("ui.tool.glob"), text("pattern")],
    grep: ({ t, text }) => ["magnifying-glass-menu", t("ui.tool.grep"), text("pattern")],
    webfetch: ({ t, text }) => ["window-cursor", t("ui.tool.webfetch"), text("url")],
    websearch: (call) => ["window-cursor", webSearchTitle(call), call.text("query")],
    task: (call) => ["task", agentTitle(call), call.text("description")],
    shell: ({ t, text }) => ["console", t("ui.tool.shell"), text("command")],
    execute: (call) => ["console", call.t("ui.tool.script"), calledTools(call)],
    edit: ({ t, text }) => ["code-lines", t("ui.messagePart.title.edit"), getFilename(text("filePath"))],
    write: ({ t, text }) => ["code-lines", t("ui.messagePart.title.write"), getFilename(text("filePath"))],
    patch: (call) => ["code-lines", call.t("ui.tool.patch"), fileCount(call, listOf(call.input["files"]).length)],
    todowrite: ({ t }) => ["checklist", t("ui.tool.todos")],
    question: ({ t }) => ["bubble-5", t("ui.tool.questions")],
    skill: ({ t, text }) => ["brain", text("name") || t("ui.tool.skill")]
  } satisfies Record<string, Describe>)
)

export const fileCount = ({ plural }: Translator, count: number) =>
  count > 0 ? `${count} ${plural("ui.common.file", count)}` : ""

function webSearchTitle({ t, metadata }: Call) {
  const provider = textOf(metadata["provider"])
  return provider ? t("ui.tool.websearch.provider", { provider: capitalize(provider) }) : t("ui.tool.websearch")
}

/** Each once, with the number of its calls. That a script has looked for tools first says nothing to the user. */
function calledTools({ t, metadata }: Call) {
  const names = listOf(metadata["toolCalls"]).map((call) => textOf(recordOf(call)["name"]))
  const counts = Map.groupBy(
    names.filter((name) => name && !name.startsWith("$")),
    (name) => name
  )
  return Array.from(counts, ([name, { length }]) => (length > 1 ? `${name} ×${length}` : name)).join(
    t("ui.messagePart.context.separator")
  )
}

function agentTitle({ t, text }: Call) {
  const type = capitalize(text("subagent_type"))
  return type ? t("ui.tool.agent", { type }) : t("ui.tool.task")
}
