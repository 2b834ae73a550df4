// Builds the list of agents from the built-in ones and the configuration.

import { join } from "node:path"
import { Record, Struct } from "effect"
import type { AgentInfo } from "#common/records/agent.ts"
import type { AgentConfig, ConfigInfo } from "#common/records/config/config.ts"
import { builtInAgents, defaultRules, serverFolderRules } from "#server/config/agent/built-in.ts"
import { asPermissions } from "#server/config/agent/config.ts"
import { defaultAgent } from "#server/config/agent/default.ts"
import { parseModel } from "#server/config/model-ref.ts"
import { limitRules } from "#server/config/permission/limit.ts"
import { fromConfig, skillFolderRule } from "#server/config/permission/rule.ts"
import { Path } from "#server/runtime/global.ts"

/** Plans are stored in the project if it is under version control, and otherwise in the server's data folder. */
const planWriteRules = fromConfig({
  edit: { ".kestrune/plans/*.md": "allow", [join(Path.data, "plans", "*.md")]: "allow" }
})
const planReadRules = fromConfig({ external_directory: { [join(Path.data, "plans", "*")]: "allow" } })

interface Surroundings {
  /** The real paths of skill folders outside of the project. */
  readonly skillFolders?: readonly string[]
  /** Whether the agent "plan" writes its plan to a file. */
  readonly hasPlanFiles?: boolean
}

/** Like `agentsOf`. If the user's own configuration is given, the other one lifts none of its restrictions. */
export function limitedAgents(config: ConfigInfo, withoutFolder: ConfigInfo | undefined, surroundings: Surroundings) {
  if (withoutFolder === undefined) return agentsOf(config, surroundings)
  const agents = agentsOf(keepAgents(config, withoutFolder), surroundings)
  const names = agents.map(({ name }) => name)
  // An agent that only the folder defines gets the general rules.
  const limits = agentsOf(
    { ...withoutFolder, agent: { ...Object.fromEntries(names.map((name) => [name, {}])), ...withoutFolder.agent } },
    surroundings
  )
  return agents.map((agent) => {
    const limit = limits.find(({ name }) => name === agent.name)?.permission ?? []
    // These name folders, and don't depend on the other rules.
    const skillRules = (surroundings.skillFolders ?? []).map(skillFolderRule)
    return { ...agent, permission: [...limitRules(agent.permission, limit), ...skillRules] }
  })
}

/**
 * Ignores that the folder disables or hides agents of the user, or lets them take more steps. Without the usual one,
 * pages would choose another, which may be allowed more.
 */
function keepAgents(config: ConfigInfo, withoutFolder: ConfigInfo): ConfigInfo {
  const usersAgents = new Map(agentsOf(withoutFolder).map((agent) => [agent.name, agent]))
  const keep = (entries: ConfigInfo["agent"] = {}) =>
    Record.map(entries, (entry, name) => {
      const agent = usersAgents.get(name)
      if (agent === undefined) return entry
      const steps = Math.min(entry.steps ?? Infinity, agent.steps ?? Infinity)
      const kept = { disable: false, mode: agent.mode, hidden: agent.hidden ?? false }
      return { ...entry, ...kept, ...(steps < Infinity && { steps }) }
    })
  return { ...config, mode: keep(config.mode), agent: keep(config.agent) }
}

/**
 * Returns the agent to use if none was chosen. If the user's own configuration is given, the other one may neither
 * replace the user's choice nor choose another of the user's agents, which may be allowed more.
 */
export function defaultIn(agents: readonly AgentInfo[], config: ConfigInfo, withoutFolder: ConfigInfo | undefined) {
  if (withoutFolder === undefined) return defaultAgent(agents, config.default_agent)
  const ownDefault = defaultAgent(agentsOf(withoutFolder), withoutFolder.default_agent)?.name
  const ownAgents = { ...withoutFolder.mode, ...withoutFolder.agent }
  const choosableAgents = agents.filter(({ name }) => name === ownDefault || !Object.hasOwn(ownAgents, name))
  return defaultAgent(choosableAgents, withoutFolder.default_agent ?? config.default_agent)
}

export function agentsOf(
  config: ConfigInfo,
  { skillFolders = [], hasPlanFiles = false }: Surroundings = {}
): readonly AgentInfo[] {
  const generalRules = [
    ...defaultRules,
    ...skillFolders.map(skillFolderRule),
    ...fromConfig(asPermissions(config.tools)),
    ...fromConfig(config.permission ?? {})
  ]
  const agents = new Map<string, AgentInfo>()
  for (const [name, { rules = [], ...agent }] of Object.entries(builtInAgents)) {
    const permission = [...generalRules, ...rules, ...(hasPlanFiles && name === "plan" ? planWriteRules : [])]
    agents.set(name, { name, native: true, options: {}, permission, ...agent })
  }
  const configured = [
    ...Object.entries(config.mode ?? {}).map(([name, entry]) => [name, { ...entry, mode: "primary" }] as const),
    ...Object.entries(config.agent ?? {})
  ]
  for (const [name, entry] of configured) {
    const known = agents.get(name) ?? { name, native: false, mode: "all", options: {}, permission: generalRules }
    if (entry.disable) agents.delete(name)
    else agents.set(name, applySettings(known, entry))
  }
  const serverRules = [...serverFolderRules, ...(hasPlanFiles ? planReadRules : [])]
  return [...agents.values()].map((agent) => ({ ...agent, permission: [...agent.permission, ...serverRules] }))
}

function applySettings(agent: AgentInfo, entry: AgentConfig): AgentInfo {
  const { model, prompt, top_p: topP, options, permission = {} } = entry
  return {
    ...agent,
    ...Struct.pick(entry, ["description", "mode", "hidden", "variant", "temperature", "color", "steps"]),
    // The body of a Markdown file is empty if it only changes settings.
    ...(prompt && { prompt }),
    ...(model !== undefined && { model: parseModel(model) }),
    ...(topP !== undefined && { topP }),
    options: { ...agent.options, ...options },
    permission: [...agent.permission, ...fromConfig(permission)]
  }
}
