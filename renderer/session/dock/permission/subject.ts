// Describes a permission request to the user: its purpose, and the files, commands or addresses.

import { isRecord, optionalText, recordOf, textOf } from "#common/json.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import { commandOfRule } from "#common/safety/command-rule.ts"
import { holdsKeys } from "#common/safety/protected-file.ts"
import { agentToolPermissions, programPatternPrefix } from "#common/tool/agent-tools.ts"
import type { UiI18n } from "#renderer/kit/language/i18n.tsx"
import { describeCall, inputChips, inputLabel } from "#renderer/timeline/tool/info.ts"
import { ToolRendererRegistry } from "#renderer/timeline/tool/registry.ts"

const MAX_INPUT_LENGTH = 10_000

/** The permissions that have a sentence of their own. The last four aren't those of a tool. */
const DESCRIBED_PERMISSIONS = [
  ...agentToolPermissions,
  "doom_loop",
  "external_directory",
  "settings",
  "workflow_tool_approval"
] as const

/** For users who don't know the names of these programs. The worst comes first. */
const COMMAND_EFFECTS = [
  {
    key: "session.permission.wants.bash.transfer",
    programs:
      /^(curl|wget|ftp|sftp|scp|rsync|ssh|nc|iwr|irm|invoke-(webrequest|restmethod)|git (push|pull|fetch|clone))( |$)/i
  },
  {
    key: "session.permission.wants.bash.delete",
    programs: /^(rm|rmdir|unlink|shred|del|erase|rd|ri|remove-item|git (clean|rm))( |$)/i
  },
  {
    key: "session.permission.wants.bash.restore",
    programs: /^git (checkout|restore|reset|stash|switch|revert)( |$)/i
  },
  {
    key: "session.permission.wants.bash.install",
    programs: /^((python3?|py) -m pip|pip3?|conda|mamba|npm|brew|apt|apt-get|winget|tlmgr)( |$)/i
  },
  {
    key: "session.permission.wants.bash.code",
    programs: /^(python3?|py|Rscript|R|julia|matlab|octave|stata|node|perl|ruby|bash|sh|make)( |$)/i
  },
  { key: "session.permission.wants.bash.commit", programs: /^git (add|commit)( |$)/i },
  {
    key: "session.permission.wants.bash.typeset",
    programs: /^(latexmk|(pdf|xe|lua)?latex|bibtex|biber|pandoc|quarto|soffice|libreoffice)( |$)/i
  }
] as const

/** Returns undefined if the tool is neither built in nor one of Quorvel's own. */
export function permissionHintKey(request: PermissionRequest) {
  if (request.metadata["isInOwnNetwork"]) return "session.permission.wants.ownNetwork"
  if (request.metadata["isSavedText"]) return "session.permission.wants.savedText"
  if (request.permission === "read" && request.patterns.some(holdsKeys)) return "session.permission.wants.read.keys"
  const commands = request.permission === "bash" ? [...commandDetails(request).starts, ...request.patterns] : []
  const effect = COMMAND_EFFECTS.find(({ programs }) => commands.some((command) => programs.test(command)))
  if (effect !== undefined) return effect.key
  const purpose =
    DESCRIBED_PERMISSIONS.find((name) => name === request.permission) ?? describeProductRequest(request)?.purpose
  return purpose && (`session.permission.wants.${purpose}` as const)
}

/** Shows a command as a whole, because its patterns lack the pipes and redirections. */
export function permissionSubjects(request: PermissionRequest, title?: string) {
  const productRequest = describeProductRequest(request, title)
  if (productRequest) return productRequest.subjects
  const { permission, patterns, metadata } = request
  if (readsMcpResource(request)) return typeof metadata["uri"] === "string" ? [metadata["uri"]] : []
  const isFolder = permission === "external_directory"
  const namedPatterns = patterns
    .filter((pattern) => pattern !== "*")
    .map((pattern) => (isFolder ? pattern.replace(/\*$/, "…") : pattern))
  const { command, description, filepath } = metadata
  if (permission === "bash" && typeof command === "string") return [command]
  const detail = { external_directory: command ?? filepath, task: description }[permission]
  return [...new Set([...namedPatterns, ...(typeof detail === "string" ? [detail] : []), ...scriptedInput(request)])]
}

/** Describes the call that the agent keeps repeating: the title of its card, and what it is about. */
export function repeatedCall({ metadata }: PermissionRequest, language: UiI18n) {
  const tool = textOf(metadata["tool"])
  const input = recordOf(metadata["input"])
  const { title, subtitle } = describeCall(language, tool, input, metadata)
  const details = subtitle === undefined ? [inputLabel(input), ...inputChips(input)] : [subtitle]
  return [ToolRendererRegistry.find(tool)?.label?.(input, language) ?? title, ...details].filter(
    (text) => text !== undefined
  )
}

/**
 * What the server tells about a command: the folders in which it would run, unless that is the open one; the programs
 * that it would start; the programs and settings of the folder that git would use; and what the assistant has changed
 * since the user allowed the command.
 */
export function commandDetails({ metadata }: PermissionRequest) {
  const namesIn = (value: unknown) => (Array.isArray(value) ? value.map(String) : [])
  return {
    folders: namesIn(metadata["folders"]),
    starts: namesIn(metadata["starts"]),
    programs: namesIn(metadata["programs"]),
    changedFiles: namesIn(metadata["changedFiles"])
  }
}

/** What the answer "always" would allow. */
export function permissionScope(request: PermissionRequest) {
  const { permission, always, patterns } = request
  if (permission === "quorvel_browser") return { key: "session.permission.always.site", names: [] } as const
  // The pattern of these names the operation or the tool, whatever it is used for.
  if (always.includes("*") || /^(quorvel|doom_loop$)/.test(permission))
    return { key: "session.permission.always.kind", names: [] } as const
  const isCommand = permission === "bash"
  const isResource = readsMcpResource(request)
  const allowed = isCommand ? always.map(commandOfRule) : always
  if ((isCommand || isResource) && patterns.every((pattern) => allowed.includes(pattern)))
    return { key: "session.permission.always.same", names: [] } as const
  // "FOLDER/" stands for the files directly in it, and "FOLDER/*" for all that lies below it.
  const folders = permission === "external_directory" ? always.filter((pattern) => /[\\/]$/.test(pattern)) : []
  if (folders.length > 0) {
    const others = always.filter((pattern) => !folders.includes(pattern)).map((pattern) => pattern.replace(/\*$/, "…"))
    return others.length === 0
      ? ({ key: "session.permission.always.filesIn", names: folders } as const)
      : ({ key: "session.permission.always.these", names: others, folders } as const)
  }
  // The request lists the programs of the folder on their own.
  const names = allowed.filter((rule) => !rule.startsWith(programPatternPrefix))
  const wildcard = isCommand ? /(?<= )\*$/ : /\*$/
  const shownNames = names.map((rule) => rule.replace(wildcard, "…"))
  return {
    key: "session.permission.always.these",
    names: isResource ? shownNames.map((name) => name.replace(mcpPrefix, "")) : shownNames
  } as const
}

const mcpPrefix = /^mcp:/

const readsMcpResource = ({ permission, patterns }: PermissionRequest) =>
  permission === "read" && patterns.length > 0 && patterns.every((pattern) => mcpPrefix.test(pattern))

/** Returns the MCP servers whose resources the assistant wants to list or read, or undefined for other requests. */
export function mcpServersOf(request: PermissionRequest) {
  if (!readsMcpResource(request)) return undefined
  const listed = request.patterns.map((pattern) => pattern.replace(mcpPrefix, "").replace(/:$/, ""))
  return optionalText(request.metadata["server"]) ?? listed.join(", ")
}

/** The input of a tool that a script calls. For all other calls, the tool's card shows it. */
function scriptedInput({ metadata: { tool, input } }: PermissionRequest) {
  if (tool === undefined || !isRecord(input) || Object.keys(input).length === 0) return []
  const text = JSON.stringify(input)
  return [text.length > MAX_INPUT_LENGTH ? `${text.slice(0, MAX_INPUT_LENGTH)}…` : text]
}

/**
 * Quorvel's own tools ask under three permissions, and their pattern tells the purpose. The first matching row applies.
 */
const PURPOSES = [
  [/^quorvel latex:/, "latexRead"],
  [/^quorvel_write (latex:native-propose|write:latex\.write)$/, "latexPropose"],
  [/^quorvel_write latex:native-withdraw$/, "latexWithdraw"],
  [/^quorvel_write latex:import$/, "latexImport"],
  [/^quorvel_write write:latex\.create$/, "latexCreate"],
  [/^quorvel_write write:latex\.compile$/, "latexCompile"],
  [/^quorvel_write write:latex\.accept$/, "latexAccept"],
  [/^quorvel_write knowledge:add$/, "libraryAdd"],
  [/^quorvel_write knowledge:upload$/, "libraryUpload"],
  [/^quorvel_write export:/, "productExport"],
  [/^quorvel_write metered:/, "productMetered"],
  [/^quorvel_write /, "productWrite"],
  [/^quorvel papers:search$/, "papersSearch"],
  [/^quorvel /, "productRead"],
  [/^quorvel_browser /, "productBrowser"]
] as const

/** Both can send the user's data to the site. */
const BROWSER_DETAIL_FIELDS = ["url", "text"]
const DETAIL_FIELDS = [
  "title",
  "source",
  "path",
  "old_path",
  "new_path",
  "main_file",
  "prompt",
  "query",
  "destination",
  "paths"
]

/** Returns undefined if another tool asks. `title` is the title of the tool's card. */
function describeProductRequest({ permission, patterns, metadata }: PermissionRequest, title?: string) {
  const purpose = PURPOSES.find(([pattern]) => pattern.test(`${permission} ${patterns.join()}`))?.[1]
  if (!purpose) return undefined
  const parameters = { ...metadata, ...(isRecord(metadata["parameters"]) && metadata["parameters"]) }
  const details = (purpose === "productBrowser" ? BROWSER_DETAIL_FIELDS : DETAIL_FIELDS)
    .flatMap((name) => parameters[name])
    .filter((value) => typeof value === "string")
    // The pattern of the browser is the site, so the address of its home page would repeat it.
    .filter((value) => value !== `${patterns[0]}/`)
  if (/^(latex|library|papers)/.test(purpose)) return { purpose, subjects: details }
  // The other sentences don't name the operation.
  const operation = purpose !== "productBrowser" && title ? [title] : patterns
  return { purpose, subjects: [...operation, ...details] }
}
