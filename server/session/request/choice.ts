// Chooses the agent, the model and the model's variant that answer a request.

import { Effect } from "effect"
import type { AgentInfo } from "#common/records/agent.ts"
import type { ModelRef } from "#common/records/message.ts"
import { NamedError } from "#common/records/named-error.ts"
import type { PermissionRuleset } from "#common/records/permission.ts"
import type { Session } from "#common/records/session.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { limitRules } from "#server/config/permission/limit.ts"
import { Provider } from "#server/provider/provider.ts"

export const makeChoices = Effect.gen(function* () {
  const agents = yield* Agent
  const providers = yield* Provider

  /** Returns the default agent if no name is given. `limit` is the `agentLimit` of the request. */
  const lookUpAgent = Effect.fnUntraced(function* (name?: string, limit?: PermissionRuleset) {
    if (name === undefined) return withLimit(yield* agents.defaultInfo(), limit)
    const agent = yield* agents.get(name)
    if (agent !== undefined) return withLimit(agent, limit)
    const names = (yield* agents.list()).filter(({ hidden }) => hidden !== true).map((known) => known.name)
    return yield* Effect.fail(unknownName("Agent", name, names))
  })

  const currentModel = ({ model }: Session) =>
    model === undefined
      ? providers.defaultModel()
      : Effect.succeed<ModelRef>({ providerID: model.providerID, modelID: model.id })

  /** Returns the variant from the agent's settings, which applies only to the agent's own model. */
  const variantOf = Effect.fnUntraced(function* (agent: AgentInfo, { providerID, modelID }: ModelRef) {
    const isOwn = agent.model?.providerID === providerID && agent.model.modelID === modelID
    if (agent.variant === undefined || !isOwn) return undefined
    const model = yield* Effect.orElseSucceed(providers.getModel(providerID, modelID), () => undefined)
    return model?.variants[agent.variant] && agent.variant
  })

  return { lookUpAgent, currentModel, variantOf }
})

function withLimit(agent: AgentInfo, limit: PermissionRuleset | undefined): AgentInfo {
  if (limit === undefined) return agent
  // These name folders, and don't depend on the other rules.
  const skillRules = agent.permission.filter(({ permission }) => permission === "skill_folder")
  return { ...agent, permission: [...limitRules(agent.permission, limit), ...skillRules] }
}

export function unknownName(kind: "Agent" | "Command", name: string, known: readonly string[]) {
  const hint = known.length > 0 ? ` Available ${kind.toLowerCase()}s: ${known.join(", ")}` : ""
  return new NamedError.Unknown({ message: `${kind} not found: "${name}".${hint}` })
}
