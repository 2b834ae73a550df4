// Understands agents and commands that were written for other programs, as most published ones are.

import { Record, Schema, Struct } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { AgentConfig } from "#common/records/config/config.ts"
import { agentToolPermissions, findAgentTool } from "#common/tool/agent-tools.ts"

const { fields } = AgentConfig.schema
const isColor = Schema.is(Schema.Struct({ color: fields.color }))
const isKnown = (name: string) => name === "name" || name === "permissions" || Object.hasOwn(fields, name)

/** Other programs name models without a provider. */
const isForeignModel = (model: unknown) => typeof model === "string" && !model.includes("/")

/** Without the foreign model, a command runs with that of the conversation. */
export const convertCommandSettings = (settings: JsonRecord): JsonRecord =>
  isForeignModel(settings["model"]) ? Struct.omit(settings, ["model"]) : settings

/**
 * Converts the settings of an agent. Other programs list its tools. Their further settings are ignored, since unknown
 * ones would be sent to the model as its options.
 */
export function convertAgentSettings({ color, ...written }: JsonRecord): JsonRecord {
  const settings = isColor({ color }) ? { ...written, color } : written
  const { tools, disallowedTools, model, permission = {} } = settings
  const listed = listedTools(tools)
  if (listed === undefined && disallowedTools === undefined && !isForeignModel(model)) return settings

  // "Bash(rm *)" denies all commands, as patterns there have another meaning.
  const excluded = String(disallowedTools ?? "").match(/[\w-]+/g) ?? []
  const denied = [...(listed === undefined ? [] : unlistedPermissions(listed)), ...excluded.map(permissionOf)]
  const rules = isRecord(permission) ? permission : { "*": permission }
  const foreign = [...(listed === undefined ? [] : ["tools"]), ...(isForeignModel(model) ? ["model"] : [])]
  return {
    ...Record.filter(settings, (_, name) => isKnown(name) && !foreign.includes(name)),
    // The last matching rule applies.
    permission: { ...Struct.omit(rules, denied), ...Object.fromEntries(denied.map((name) => [name, "deny"])) }
  }
}

/** Returns undefined for the switches of this program, and for lists that allow a tool only with certain arguments. */
function listedTools(tools: unknown) {
  const names: unknown = typeof tools === "string" ? tools.split(/[,\s]+/).filter(Boolean) : tools
  const isToolName = (name: unknown) => typeof name === "string" && /^[\w*-]+$/.test(name)
  return Array.isArray(names) && names.every(isToolName) ? (names as readonly string[]) : undefined
}

/** Tools of MCP servers aren't denied: they have no common name, and need the user's permission anyway. */
function unlistedPermissions(listed: readonly string[]) {
  const permissions = new Set(listed.map(permissionOf))
  return permissions.has("*") ? [] : [...agentToolPermissions, "quorvel_*"].filter((name) => !permissions.has(name))
}

function permissionOf(name: string) {
  const tool = ownToolNames.get(name.toLowerCase()) ?? name.toLowerCase()
  return findAgentTool(tool)?.permission ?? tool
}

const ownToolNames = new Map([
  ["agent", "task"],
  ["ls", "glob"],
  ["multiedit", "edit"],
  ["notebookedit", "edit"],
  ["notebookread", "read"]
])
