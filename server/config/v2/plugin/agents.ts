// Registers the built-in and the configured agents of a location.

import { Effect, Struct } from "effect"
import type { PermissionRulesetV2 } from "#common/records/v2/permission.ts"
import { builtInToolName, findAgentTool } from "#common/tool/agent-tools.ts"
import { builtInAgents, defaultRules, serverFolderRules } from "#server/config/agent/built-in.ts"
import { ConfigV2 } from "#server/config/location/config.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import { limitRules } from "#server/config/permission/limit.ts"
import { permissionNames } from "#server/config/permission/rule.ts"
import { toRuleset, toRulesetV2 } from "#server/config/permission/to-ruleset.ts"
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
      Effect.gen(function* () {
        const documents: ConfigInfoV2[] = []
        const ownDocuments: ConfigInfoV2[] = []
        for (const entry of yield* config.entries()) {
          const found = yield* agentDocuments([entry])
          documents.push(...found)
          if (entry.untrustedRoot === undefined) ownDocuments.push(...found)
        }
        configureAgents(agents, documents, ownDocuments)
      }).pipe(Effect.provideService(FSUtil, fs))
    )
  })
}

/**
 * `documents` are those of the user, `ownDocuments`, and those of strangers. The rules of a stranger may only restrict.
 * Strangers may neither replace the user's default agent nor choose another of the user's agents for it.
 */
function configureAgents(
  agents: AgentDraft,
  documents: readonly ConfigInfoV2[],
  ownDocuments: readonly ConfigInfoV2[]
) {
  const registeredRules = new Map(agents.list().map(({ id, permissions }) => [id, [...permissions]]))
  const defaultIn = (documents: readonly ConfigInfoV2[]) =>
    documents.findLast(({ default_agent }) => default_agent !== undefined)?.default_agent
  const chosenAgent = defaultIn(documents)
  const isUsers = ownDocuments.some(({ agents = {} }) => Object.hasOwn(agents, chosenAgent ?? ""))
  const defaultAgent = defaultIn(ownDocuments) ?? (isUsers ? undefined : chosenAgent)
  if (defaultAgent !== undefined) agents.default(defaultAgent)

  const usersAgents = new Set([
    ...registeredRules.keys(),
    ...ownDocuments.flatMap(({ agents = {} }) => Object.keys(agents))
  ])
  for (const document of documents) {
    for (const [id, written] of Object.entries(document.agents ?? {})) {
      // Without the user's usual agent, another one would be the default, which may be allowed more.
      const isStrangersChange = usersAgents.has(id) && !ownDocuments.includes(document)
      const entry: typeof written = isStrangersChange ? Struct.omit(written, ["disabled", "mode", "hidden"]) : written
      if (entry.disabled === true) {
        agents.remove(id)
        continue
      }
      agents.update(id, (agent) => {
        Object.assign(agent, chooseModel(agent.model, entry))
        Object.assign(agent.request.headers, entry.request?.headers)
        Object.assign(agent.request.body, draftOf(entry.request?.body))
        const limit = isStrangersChange ? agent.steps : undefined
        Object.assign(agent, Struct.pick(entry, ["system", "description", "mode", "hidden", "color", "steps"]))
        if (limit !== undefined && agent.steps !== undefined) agent.steps = Math.min(agent.steps, limit)
      })
    }
  }
  for (const { id } of agents.list()) {
    const rulesFrom = (documents: readonly ConfigInfoV2[]) => toRuleset(rulesOf(id, documents, registeredRules.get(id)))
    const rules = rulesFrom(documents)
    const permissions = toRulesetV2(
      ownDocuments.length === documents.length ? rules : limitRules(rules, rulesFrom(ownDocuments))
    )
    agents.update(id, (agent) => void Object.assign(agent, { permissions }))
  }
}

/**
 * The rules of built-in agents override the general ones: if the user allows all edits, the plan agent still can't edit.
 */
const rulesOf = (id: string, documents: readonly ConfigInfoV2[], registered?: PermissionRulesetV2) => [
  ...(registered ?? toRulesetV2(defaultRules)),
  ...documents.flatMap(({ permissions }) => expandPermissions(permissions)),
  ...(registered === undefined ? [] : toRulesetV2(builtInAgents[id]?.rules ?? [])),
  ...documents.flatMap(({ agents = {} }) => expandPermissions(agents[id]?.permissions)),
  ...toRulesetV2(serverFolderRules)
]

const expandPermissions = (rules: ConfigInfoV2["permissions"] = []) =>
  rules.flatMap((rule) =>
    permissionNames(rule.action, rule.effect).map((action) => ({
      ...rule,
      action: permissionOf(action),
      resource: expandHome(rule.resource)
    }))
  )

/** The tools "shell", "write" and "apply_patch" ask for permissions with other names. */
function permissionOf(action: string) {
  const tool = findAgentTool(builtInToolName(action) ?? action)
  return tool?.changesFiles ? (tool.permission ?? action) : action
}

/** Doesn't expand "~ann" or "$HOMEPAGE". */
const expandHome = (resource: string) => resource.replace(/^(~|\$HOME)(?=$|[/\\])/, () => Path.home)

/** Registers the built-in agents, which are the same as in the first runtime. */
export const builtInAgentsPlugin: PluginDefinition = {
  id: "agent",
  effect: ({ agent }) =>
    agent.transform((agents) => {
      for (const [id, { prompt, rules = [], ...settings }] of Object.entries(builtInAgents)) {
        agents.update(id, (agent) => {
          Object.assign(agent, Struct.pick(settings, ["mode", "description", "hidden"]), prompt && { system: prompt })
          agent.permissions.push(...toRulesetV2([...defaultRules, ...rules]))
        })
      }
    })
}
