// The agent's built-in tools. Add a new one here first: the type checker then names what the pages still lack for it.

interface AgentTool {
  /** Whether a call may change files in the project, so that snapshots have to record them. */
  readonly changesFiles: boolean
  /** The permission that the tool asks for. The user's rules switch the tool off by this name too. */
  readonly permission?: string
  /** A second name that stored calls may have. */
  readonly alias?: string
}

export const agentTools = {
  apply_patch: { changesFiles: true, permission: "edit", alias: "patch" },
  bash: { changesFiles: true, permission: "bash", alias: "shell" },
  edit: { changesFiles: true, permission: "edit" },
  execute: { changesFiles: true },
  glob: { changesFiles: false, permission: "glob" },
  grep: { changesFiles: false, permission: "grep" },
  invalid: { changesFiles: false },
  // Only earlier versions had this tool. A tool of this name is now the user's own, and may write.
  list: { changesFiles: true },
  list_mcp_resource_templates: { changesFiles: false, permission: "read" },
  list_mcp_resources: { changesFiles: false, permission: "read" },
  lsp: { changesFiles: false, permission: "lsp" },
  plan_exit: { changesFiles: false },
  question: { changesFiles: false },
  read: { changesFiles: false, permission: "read" },
  read_mcp_resource: { changesFiles: false, permission: "read" },
  skill: { changesFiles: false, permission: "skill" },
  StructuredOutput: { changesFiles: false },
  // A subagent's own steps record which files it changes.
  task: { changesFiles: false, permission: "task" },
  todowrite: { changesFiles: false, permission: "todowrite" },
  webfetch: { changesFiles: false, permission: "webfetch" },
  websearch: { changesFiles: false, permission: "websearch" },
  write: { changesFiles: true, permission: "edit" }
} as const satisfies Record<string, AgentTool>

export type AgentToolName = keyof typeof agentTools
export type AgentToolAlias = Extract<(typeof agentTools)[AgentToolName], { alias: string }>["alias"]

export const agentToolPermissions = Object.values(agentTools).flatMap((tool) =>
  "permission" in tool ? [tool.permission] : []
)

const toolsByName = new Map<string, AgentTool>(Object.entries(agentTools))

/** Returns undefined for the tools of users, plugins and MCP servers. */
export const findAgentTool = (name: string) => toolsByName.get(name)

const namesByAlias = new Map(
  Object.entries(agentTools).flatMap(([name, tool]) => [
    [name, name],
    ...("alias" in tool ? [[tool.alias, name]] : [])
  ]) as [string, AgentToolName][]
)

/** The built-in tool that a stored call names, also by its alias. */
export const builtInToolName = (name: string) => namesByAlias.get(name)

/** Begins the permission pattern for a program that a git repository names. A rule such as "git *" must not match it. */
export const programPatternPrefix = "program of the repository: "
