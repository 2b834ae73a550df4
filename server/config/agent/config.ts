import { AgentConfig, type PermissionConfig } from "#common/records/config/config.ts"

const isKnown = (key: string) => key === "name" || Object.hasOwn(AgentConfig.schema.fields, key)
const editTools = ["write", "edit", "patch"]

/**
 * Converts older formats of an agent's settings: unknown keys become model options, and `tools` becomes permissions.
 */
export function normalize(agent: AgentConfig): AgentConfig {
  const steps = agent.steps ?? agent.maxSteps
  return {
    ...agent,
    options: { ...agent.options, ...Object.fromEntries(Object.entries(agent).filter(([key]) => !isKnown(key))) },
    permission: { ...asPermissions(agent.tools), ...agent.permission },
    ...(steps !== undefined && { steps })
  }
}

/** Converts switches of tools to permission rules. */
export const asPermissions = (tools: AgentConfig["tools"] = {}): PermissionConfig =>
  Object.fromEntries(
    Object.entries(tools).map(([tool, on]) => [editTools.includes(tool) ? "edit" : tool, on ? "allow" : "deny"])
  )
