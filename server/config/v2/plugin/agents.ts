// Registers the built-in and the configured agents of a location.

import { Effect, Struct } from "effect"
import { builtInAgents, defaultRules, ownFolders } from "#server/config/agent/built-in.ts"
import { ConfigV2 } from "#server/config/location/config.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import { secondForm } from "#server/config/permission/form.ts"
import { draftOf } from "#server/config/plugin/draft.ts"
import type { AgentDraft } from "#server/config/v2/agent.ts"
import { agentDocuments, chooseModel } from "#server/config/v2/plugin/definition.ts"
import type { PluginDefinition, PluginHost } from "#server/config/v2/plugin/host.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"

/** Registers the configured agents, and adds the general permission rules to all agents. */
export const configuredAgentsPlugin = {
  id: "config-agent",
  effect: Effect.fnUntraced(function* ({ agent }: PluginHost) {
    const config = yield* ConfigV2
    const fs = yield* FSUtil
    yield* agent.transform((agents) =>
      config.entries().pipe(
        Effect.flatMap(agentDocuments),
        Effect.provideService(FSUtil, fs),
        Effect.map((documents) => applyTo(agents, documents))
      )
    )
  })
}

function applyTo(agents: AgentDraft, documents: readonly ConfigInfoV2[]) {
  const general = documents.flatMap(({ permissions }) => expandPermissions(permissions))
  const defaultAgent = documents.findLast(({ default_agent }) => default_agent !== undefined)?.default_agent
  if (defaultAgent !== undefined) agents.default(defaultAgent)

  for (const { id } of agents.list()) {
    // The rules of built-in agents override the general ones: if the user allows all edits, the plan agent still can't
    // edit.
    const own = secondForm(builtInAgents[id]?.rules ?? [])
    agents.update(id, ({ permissions }) => void permissions.push(...general, ...own))
  }
  for (const [id, entry] of documents.flatMap(({ agents = {} }) => Object.entries(agents))) {
    if (entry.disabled === true) {
      agents.remove(id)
      continue
    }
    const isNew = agents.get(id) === undefined
    agents.update(id, (agent) => {
      if (isNew) agent.permissions.push(...secondForm(defaultRules), ...general)
      Object.assign(agent, chooseModel(agent.model, entry))
      Object.assign(agent.request.headers, entry.request?.headers)
      Object.assign(agent.request.body, draftOf(entry.request?.body))
      Object.assign(agent, Struct.pick(entry, ["system", "description", "mode", "hidden", "color", "steps"]))
      agent.permissions.push(...expandPermissions(entry.permissions))
    })
  }
  for (const { id } of agents.list()) {
    agents.update(id, ({ permissions }) => void permissions.push(...secondForm(ownFolders)))
  }
}

const expandPermissions = (rules: ConfigInfoV2["permissions"] = []) =>
  rules.map((rule) => ({ ...rule, resource: expandHome(rule.resource) }))

/** Doesn't expand "~ann" or "$HOMEPAGE". */
const expandHome = (resource: string) => resource.replace(/^(~(?=$|\/)|\$HOME(?=$|[/\\]))/, () => Path.home)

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
