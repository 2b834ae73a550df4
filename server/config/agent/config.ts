import { AgentConfig, type PermissionConfig } from "#common/config/config.ts"

const isKnown = (key: string) => key === "name" || Object.hasOwn(AgentConfig.schema.fields, key)
const changesFiles = ["write", "edit", "patch"]

/** Brings the older ways to write an agent into one: what no key names is a model option, `tools` are permissions. */
export function normalize(agent: AgentConfig): AgentConfig {
  const steps = agent.steps ?? agent.maxSteps
  return {
    ...agent,
    options: { ...agent.options, ...Object.fromEntries(Object.entries(agent).filter(([key]) => !isKnown(key))) },
    permission: { ...asPermissions(agent.tools), ...agent.permission },
    ...(steps !== undefined && { steps })
  }
}

/** Tools that are switched on or off, told as rules. */
export const asPermissions = (tools: AgentConfig["tools"] = {}): PermissionConfig =>
  Object.fromEntries(
    Object.entries(tools).map(([tool, on]) => [changesFiles.includes(tool) ? "edit" : tool, on ? "allow" : "deny"])
  )
