// Creates the rows of the "@" and "/" lists from what the project offers.

import type { AgentInfo } from "#common/records/agent.ts"
import type { CommandInfo } from "#common/records/command.ts"
import type { McpResource } from "#common/records/mcp.ts"
import type { ReferenceInfo } from "#common/records/v2/reference.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { CommandOption } from "#renderer/platform/command/command.ts"
import { DIRECTORY_MIME } from "#renderer/prompt/editor/surface/markup.ts"
import { type AgentMention, type FileMention, textPart } from "#renderer/prompt/state/parts.ts"

export interface PromptInputSuggestion {
  id: string
  kind: "command" | "agent" | "file" | "reference" | "resource"
  label: string
  description?: string | undefined
  keybind?: readonly string[]
  /** The origin of a server command, unless it is built in. */
  origin?: "skill" | "mcp" | "custom"
  /** Determines the icon. */
  path?: string
  /** Inserted into the prompt when the row is chosen. */
  mention?: FileMention | AgentMention
  /** Called when the row is chosen, instead of inserting a mention. */
  action?: () => void
}

type Row = PromptInputSuggestion

export const fileRow = (path: string): Row => ({
  id: `file:${path}`,
  kind: "file",
  label: path,
  path,
  mention: { ...mentionText(path), type: "file", path }
})

export const agentRow = ({ name, description }: AgentInfo): Row => ({
  id: `agent:${name}`,
  kind: "agent",
  label: name,
  description,
  mention: { ...mentionText(name), type: "agent", name }
})

export const referenceRow = ({ name, path, description }: ReferenceInfo): Row => ({
  id: `reference:${name}`,
  kind: "reference",
  label: name,
  description,
  path,
  mention: { ...mentionText(name), type: "file", path, mime: DIRECTORY_MIME, filename: name }
})

export function resourceRow({ client, name, uri, mimeType: mime = "text/plain" }: McpResource): Row {
  const { content: value, start, end } = mentionText(name)
  const source = { type: "resource", text: { value, start, end }, clientName: client, uri } as const
  return {
    id: `resource:${client}:${uri}`,
    kind: "resource",
    label: name,
    description: client,
    mention: { ...mentionText(name), type: "file", path: uri, url: uri, mime, filename: name, source }
  }
}

/** A command that the server expands when the message is sent. */
export const serverCommandRow = ({ name, description, source }: CommandInfo): Row => ({
  id: `custom:${name}`,
  kind: "command",
  label: `/${name}`,
  description,
  ...(source !== "command" && { origin: source ?? "custom" })
})

export const appCommandRow = (option: CommandOption, keybind: readonly string[], action: () => void): Row => ({
  id: option.id,
  kind: "command",
  label: `/${option.slash}`,
  description: option.description ?? option.title,
  keybind,
  action
})

/** Keyed by the server's own description, so that descriptions by the user stay unchanged. */
const BUILT_IN_DESCRIPTIONS = new Map<string | undefined, "general" | "explore" | "init" | "review" | "literature">([
  ["Takes on a task of several steps and reports what came of it.", "general"],
  ["Finds files and passages and answers questions about them. Edits no files.", "explore"],
  ["guided AGENTS.md setup", "init"],
  ["review changes [commit|branch|pr], defaults to uncommitted", "review"],
  [
    "Find, read, check and download scholarly sources on the web (paper databases such as 知网, 万方 and 维普, publisher pages, preprint servers, library portals). Use when the user asks for literature, a paper's full text, or whether a citation is right.",
    "literature"
  ]
])

export function translateRow(row: Row, t: Translator["t"]): Row {
  const name = BUILT_IN_DESCRIPTIONS.get(row.description)
  return name ? { ...row, description: t(`prompt.suggestion.${name}`) } : row
}

const mentionText = (name: string) => textPart(`@${name}`)
