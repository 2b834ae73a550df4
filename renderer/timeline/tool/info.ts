// The texts for each built-in tool, and how its calls are grouped and opened. The components are in card/built-in.ts.

import { type JsonRecord, listOf, recordOf, textOf } from "#common/json.ts"
import { type AgentToolName, builtInToolName } from "#common/tool/agent-tools.ts"
import { revealCharacters } from "#renderer/kit/characters.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { agentName } from "#renderer/state/model/agent-name.ts"
import { capitalize, inputPath } from "#renderer/timeline/tool/call.ts"

interface Call extends Translator {
  tool: string
  input: JsonRecord
  metadata: JsonRecord
  text: (inputName: string) => string
}

interface ToolInfo {
  title: (call: Call) => string
  subtitle?: (call: Call) => string
  /** Consecutive lookups share one row, which counts them by kind. `chips` names the inputs to show for each. */
  lookup?: { kind: "read" | "search" | "list"; chips: readonly string[] }
  /** The user's setting that decides whether the card starts open. Without one, the card decides. */
  opensWith?: "shell" | "edit"
}

const defaultInfo: ToolInfo = { title: ({ tool, metadata }) => toolDisplayName(tool, metadata) }

const toolInfos: Record<AgentToolName, ToolInfo> = {
  read: {
    title: ({ t }) => t("ui.tool.read"),
    subtitle: ({ input }) => getFilename(inputPath(input)),
    lookup: { kind: "read", chips: ["offset", "limit"] }
  },
  list: {
    title: ({ t }) => t("ui.tool.list"),
    subtitle: ({ text }) => getFilename(text("path")),
    lookup: { kind: "list", chips: [] }
  },
  glob: {
    title: ({ t }) => t("ui.tool.glob"),
    subtitle: ({ text }) => text("pattern"),
    lookup: { kind: "search", chips: ["pattern"] }
  },
  grep: {
    title: ({ t }) => t("ui.tool.grep"),
    subtitle: ({ text }) => text("pattern"),
    lookup: { kind: "search", chips: ["pattern", "include"] }
  },
  webfetch: { title: ({ t }) => t("ui.tool.webfetch"), subtitle: ({ text }) => text("url") },
  websearch: { title: webSearchTitle, subtitle: ({ text }) => text("query") },
  task: { title: agentTitle, subtitle: ({ text }) => text("description") },
  bash: {
    title: ({ t }) => t("ui.tool.shell"),
    subtitle: ({ text }) => revealCharacters(text("command")),
    opensWith: "shell"
  },
  execute: { title: ({ t }) => t("ui.tool.script"), subtitle: calledTools },
  edit: {
    title: ({ t }) => t("ui.messagePart.title.edit"),
    subtitle: ({ text }) => getFilename(text("filePath")),
    opensWith: "edit"
  },
  write: {
    title: ({ t }) => t("ui.messagePart.title.write"),
    subtitle: ({ text }) => getFilename(text("filePath")),
    opensWith: "edit"
  },
  apply_patch: {
    title: ({ t }) => t("ui.tool.patch"),
    subtitle: (call) => fileCount(call, listOf(call.input["files"]).length),
    opensWith: "edit"
  },
  todowrite: { title: ({ t }) => t("ui.tool.todos") },
  question: { title: ({ t }) => t("ui.tool.questions") },
  skill: { title: ({ t, text }) => text("name") || t("ui.tool.skill") },
  invalid: { title: ({ t }) => t("quorvel.sessionTool.invalid") },
  list_mcp_resource_templates: {
    title: ({ t }) => t("ui.tool.mcp.templates"),
    subtitle: ({ text }) => text("server")
  },
  list_mcp_resources: { title: ({ t }) => t("ui.tool.mcp.resources"), subtitle: ({ text }) => text("server") },
  lsp: { title: ({ t }) => t("ui.tool.lsp"), subtitle: ({ text }) => getFilename(text("filePath")) },
  plan_exit: { title: ({ t }) => t("ui.tool.planExit") },
  read_mcp_resource: { title: ({ t }) => t("ui.tool.mcp.read"), subtitle: ({ text }) => text("uri") },
  StructuredOutput: { title: ({ t }) => t("ui.tool.structuredOutput") }
}

/** Returns undefined for a tool that isn't built in. */
export function toolInfo(tool: string) {
  const name = builtInToolName(tool)
  return name && toolInfos[name]
}

export function describeCall(language: Translator, tool: string, input: JsonRecord = {}, metadata: JsonRecord = {}) {
  const { title, subtitle } = toolInfo(tool) ?? defaultInfo
  const call = { ...language, tool, input, metadata, text: (name: string) => textOf(input[name]) }
  return { title: title(call), subtitle: subtitle?.(call) || undefined }
}

/** The name that the user gave the tool. Models get another one where it has Chinese characters. */
export const toolDisplayName = (tool: string, metadata: JsonRecord) => textOf(metadata["toolName"]) || tool

export const fileCount = ({ plural }: Translator, count: number) =>
  count > 0 ? `${count} ${plural("ui.common.file", count)}` : ""

function webSearchTitle({ t, metadata }: Call) {
  const provider = textOf(metadata["provider"])
  return provider ? t("ui.tool.websearch.provider", { provider: capitalize(provider) }) : t("ui.tool.websearch")
}

/** Lists the tools that a script has called, with the number of calls. Its searches for tools ("$…") are left out. */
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
  const type = text("subagent_type")
  return type ? agentName(type, t) : t("ui.tool.task")
}

/** The input that a generic card shows as its subtitle. */
export const inputLabel = (input: JsonRecord) => LABEL_KEYS.map((key) => textOf(input[key])).find(Boolean)

/** Up to three more inputs, which a generic card shows as chips. */
export const inputChips = (input: JsonRecord = {}) =>
  formatInputs(
    input,
    Object.keys(input).filter((key) => !LABEL_KEYS.includes(key))
  ).slice(0, 3)

const LABEL_KEYS = ["description", "query", "url", "filePath", "path", "pattern", "name"]

export const formatInputs = (input: JsonRecord, keys: readonly string[]) =>
  keys.flatMap((key) => {
    const value = input[key]
    const isPlain = typeof value === "string" || typeof value === "number" || typeof value === "boolean"
    return isPlain && value !== "" ? [`${key}=${value}`] : []
  })

/** The path from the directory, with a leading separator unless the directory ends in one. */
export function relativizeProjectPath(path: string, directory?: string) {
  if (!directory || directory === "/" || directory === "\\") return path
  if (path === directory) return ""
  const separator = directory.includes("\\") ? "\\" : "/"
  const prefix = directory.endsWith(separator) ? directory : directory + separator
  return path.startsWith(prefix) ? path.slice(directory.length) : path
}

/** The path from the project's folder. Paths outside of it stay absolute. */
export function projectPath(path: string, directory: string) {
  const relative = relativizeProjectPath(path, directory)
  return relative === path ? path : relative.replace(/^[/\\]/, "")
}
