import { Struct } from "effect"
import { builtInAgents, defaultRules } from "#server/config/agent/built-in.ts"
import { secondForm } from "#server/config/permission/form.ts"
import type { PluginDefinition } from "#server/config/v2/plugin/host.ts"

/** Registers the built-in agents, which are the same as in the first runtime. */
export const builtInAgentsPlugin: PluginDefinition = {
  id: "agent",
  effect: ({ agent }) =>
    agent.transform((agents) => {
      for (const [id, { prompt, rules = [], ...settings }] of Object.entries(builtInAgents)) {
        agents.update(id, (agent) => {
          Object.assign(agent, Struct.pick(settings, ["mode", "description", "hidden"]), prompt && { system: prompt })
          agent.permissions.push(...secondForm([...defaultRules, ...rules]))
        })
      }
    })
}
