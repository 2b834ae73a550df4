import type { AgentInfo } from "#common/records/agent.ts"

type Named = Pick<AgentInfo, "mode" | "hidden"> & ({ readonly name: string } | { readonly id: string })

/** Returns the agent to use if none was chosen. */
export function defaultAgent<Agent extends Named>(agents: readonly Agent[], configured?: string) {
  const selectable = agents.filter(({ mode, hidden }) => mode !== "subagent" && hidden !== true)
  const findAgent = (name?: string) => selectable.find((agent) => ("name" in agent ? agent.name : agent.id) === name)
  return findAgent(configured) ?? findAgent("build") ?? selectable[0]
}
