// Finds the agent and the session of a subagent's task.

import { type JsonRecord, textOf } from "#common/json.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import type { Session } from "#common/records/session.ts"
import { capitalize } from "#renderer/timeline/tool/call.ts"

type Agents = readonly Pick<AgentInfo, "name" | "color">[]

export function taskAgent(raw: unknown, agents: Agents): { name?: string; color?: string } {
  const key = textOf(raw).toLowerCase()
  if (!key) return {}
  const agent = agents.find(({ name }) => name.toLowerCase() === key)
  const configured = agent?.color?.startsWith("#") ? agent.color : themeColors.get(agent?.color ?? "")
  return { name: agent?.name ?? capitalize(textOf(raw)), color: configured ?? toneOf(key) }
}

/** Finds the session of a call that doesn't name it: the newest child session with a matching title. */
export function taskSession(
  input: JsonRecord,
  sessionID: string | undefined,
  sessions: readonly Session[],
  agents: Agents
) {
  const description = textOf(input["description"])
  const { name } = taskAgent(input["subagent_type"], agents)
  // Without an input, every child session would match.
  if (!sessionID || !(description || name)) return undefined
  return sessions
    .filter(({ parentID, time }) => parentID === sessionID && time.archived === undefined)
    .filter(({ title }) => title.startsWith(description) && (!name || title.includes(`@${name}`)))
    .toSorted((a, b) => b.time.created - a.time.created)[0]?.id
}

const themeColors = new Map([
  ["primary", "var(--v2-text-text-accent)"],
  ["secondary", "var(--v2-text-text-muted)"],
  ["accent", "var(--v2-icon-icon-accent)"],
  ["success", "var(--v2-state-fg-success)"],
  ["warning", "var(--v2-state-fg-warning)"],
  ["error", "var(--v2-state-fg-danger)"],
  ["info", "var(--v2-state-fg-info)"]
])

const TONES = ["build", "explore", "plan", "review", "writer"]

/** The agent's own colour, or one derived from its name. */
function toneOf(name: string) {
  const sum = new TextEncoder().encode(name).reduce((sum, byte) => sum + byte, 0)
  return `var(--v2-agent-${TONES.includes(name) ? name : TONES[sum % TONES.length]}-solid)`
}
