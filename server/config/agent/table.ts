// Which agents there are: the built-in ones, changed and joined by those of the configuration.

import { join } from "node:path"
import { Struct } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { type AgentConfig, type ConfigInfo } from "#common/config/config.ts"
import { type PermissionRuleset } from "#common/permission.ts"
import { asPermissions } from "#server/config/agent/config.ts"
import { parseModel } from "#server/config/model-ref.ts"
import { fromConfig, skillFolderRule } from "#server/config/permission/rule.ts"
import { PROMPT_COMPACTION, PROMPT_EXPLORE, PROMPT_SUMMARY, PROMPT_TITLE } from "#server/config/prompt-text.ts"
import { Path } from "#server/runtime/global.ts"

/**
 * What no rule speaks of has to be asked for. An edit leaves its diff in the conversation, a command leaves nothing. Only
 * commands that do no harm whatever their arguments pass: "git status" runs programs that a repository names, and "wc"
 * can be made to show a file.
 */
const defaultRules = fromConfig({
  read: { "*": "allow", "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow", "*.pem": "ask" },
  glob: "allow",
  grep: "allow",
  edit: "allow",
  lsp: "allow",
  skill: "allow",
  task: "allow",
  todowrite: "allow",
  bash: { "*": "ask", "ls *": "allow", "pwd *": "allow", "*>*": "ask" }
})

/** The server's own folders for long tool outputs and for temporary files, which the agent is told to use. */
const ownFolders = fromConfig({
  external_directory: { [join(Path.toolOutput, "*")]: "allow", [join(Path.tmp, "*")]: "allow" }
})

type BuiltIn = Pick<AgentInfo, "mode" | "description" | "hidden" | "prompt"> & {
  /** Stand behind the user's general rules. */
  readonly rules?: PermissionRuleset
}

const editsNothing = fromConfig({ edit: "deny" })
/** Answers the server itself with a text, and has no tools. */
const servant = (prompt: string): BuiltIn => ({
  mode: "primary",
  hidden: true,
  prompt,
  rules: fromConfig({ "*": "deny" })
})

const builtIn: Readonly<Record<string, BuiltIn>> = {
  build: { mode: "primary", description: "Works on the project: reads, writes, edits and runs commands." },
  plan: {
    mode: "primary",
    description: "Looks into a task and says how to go about it. Edits no files.",
    rules: editsNothing
  },
  general: { mode: "subagent", description: "Takes on a task of several steps and reports what came of it." },
  explore: {
    mode: "subagent",
    description: "Finds files and passages and answers questions about them. Edits no files.",
    prompt: PROMPT_EXPLORE,
    rules: editsNothing
  },
  title: servant(PROMPT_TITLE),
  summary: servant(PROMPT_SUMMARY),
  compaction: servant(PROMPT_COMPACTION)
}

/** A plan lies in the project if that is under version control, and else with the server's data. */
const writesPlans = fromConfig({
  edit: { ".kestrune/plans/*.md": "allow", [join(Path.data, "plans", "*.md")]: "allow" }
})
const readsPlans = fromConfig({ external_directory: { [join(Path.data, "plans", "*")]: "allow" } })

interface Surroundings {
  /** The real paths of the skills that lie outside of the project. */
  readonly skillFolders?: ReadonlyArray<string>
  /** The agent "plan" writes its plan into a file. */
  readonly hasPlanFiles?: boolean
}

export const agentsOf = (
  config: ConfigInfo,
  { skillFolders = [], hasPlanFiles = false }: Surroundings = {}
): ReadonlyArray<AgentInfo> => {
  const general = [
    ...defaultRules,
    ...skillFolders.map(skillFolderRule),
    ...fromConfig(asPermissions(config.tools)),
    ...fromConfig(config.permission ?? {})
  ]
  const agents = new Map<string, AgentInfo>()
  for (const [name, { rules = [], ...agent }] of Object.entries(builtIn)) {
    const permission = [...general, ...rules, ...(hasPlanFiles && name === "plan" ? writesPlans : [])]
    agents.set(name, { name, native: true, options: {}, permission, ...agent })
  }
  const configured = [
    ...Object.entries(config.mode ?? {}).map(([name, entry]) => [name, { ...entry, mode: "primary" }] as const),
    ...Object.entries(config.agent ?? {})
  ]
  for (const [name, entry] of configured) {
    const known = agents.get(name) ?? { name, native: false, mode: "all", options: {}, permission: general }
    if (entry.disable) agents.delete(name)
    else agents.set(name, change(known, entry))
  }
  const own = [...ownFolders, ...(hasPlanFiles ? readsPlans : [])]
  return [...agents.values()].map((agent) => ({ ...agent, permission: [...agent.permission, ...own] }))
}

const change = (agent: AgentInfo, entry: AgentConfig): AgentInfo => {
  const { model, prompt, top_p: topP, options, permission = {} } = entry
  return {
    ...agent,
    ...Struct.pick(entry, ["description", "mode", "hidden", "variant", "temperature", "color", "steps"]),
    // A Markdown file that only changes settings has an empty body.
    ...(prompt && { prompt }),
    ...(model !== undefined && { model: parseModel(model) }),
    ...(topP !== undefined && { topP }),
    options: { ...agent.options, ...options },
    permission: [...agent.permission, ...fromConfig(permission)]
  }
}

/** The agent that answers when nobody chose one. */
export const defaultAgent = (agents: ReadonlyArray<AgentInfo>, configured?: string) => {
  const selectable = agents.filter(({ mode, hidden }) => mode !== "subagent" && hidden !== true)
  const named = (name?: string) => selectable.find((agent) => agent.name === name)
  return named(configured) ?? named("build") ?? selectable[0]
}
