// Describes the model's environment in the system prompt.

import { platform } from "node:os"
import { Context, Effect, Layer } from "effect"
import type { AgentInfo } from "#common/records/agent.ts"
import type { PermissionRuleset } from "#common/records/permission.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { ConfigV2, settingsOf } from "#server/config/location/config.ts"
import { disabled, merge } from "#server/config/permission/rule.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { referenceText, skillText } from "#server/config/text/listing.ts"
import { MCP, type ServerInstructions } from "#server/mcp/mcp.ts"
import { currentInstance, type Instance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { currentLocation, LocationServiceMap } from "#server/runtime/location.ts"

export class SystemPrompt extends Context.Service<
  SystemPrompt,
  {
    readonly environment: (model: ProviderModel) => Effect.Effect<readonly string[]>
    /** Lists the skills that the agent can load. Returns undefined if the skill tool is disabled. */
    readonly skills: (agent: AgentInfo, permission?: PermissionRuleset) => Effect.Effect<string | undefined>
    /** Returns the instructions of connected MCP servers of which this agent can use any tools. */
    readonly mcp: (agent: AgentInfo, permission?: PermissionRuleset) => Effect.Effect<string | undefined>
  }
>()("@kestrune/SystemPrompt") {
  static readonly layer = Layer.effect(SystemPrompt, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SystemPrompt,
    layer: SystemPrompt.layer,
    dependencies: [LocationServiceMap.node, MCP.node, Skill.node]
  })
}

function* make() {
  const locations = yield* LocationServiceMap
  const servers = yield* MCP
  const skills = yield* Skill
  return SystemPrompt.of({
    environment: Effect.fn("SystemPrompt.environment")(function* (model) {
      const environment = environmentText(model, yield* currentInstance, new Date())
      const references = yield* Effect.scoped(referencesOf(locations)).pipe(
        // A turn can continue without references.
        Effect.catchDefect((error) => Effect.as(Effect.logError("references are unavailable", error), undefined))
      )
      return references === undefined ? [environment] : [environment, references]
    }),
    skills: Effect.fn("SystemPrompt.skills")(function* (agent, session = []) {
      const permission = merge(agent.permission, session)
      if (disabled(["skill"], permission).size > 0) return undefined
      return skillText(yield* skills.available({ permission }))
    }),
    mcp: Effect.fn("SystemPrompt.mcp")(function* (agent, permission = []) {
      return instructionText(yield* servers.instructions(), merge(agent.permission, permission))
    })
  })
}

const environmentText = (
  { api, providerID }: Pick<ProviderModel, "api" | "providerID">,
  { directory, worktree, project }: Pick<Instance, "directory" | "worktree" | "project">,
  now: Date
) =>
  [
    `You are powered by the model named ${api.id}. The exact model ID is ${providerID}/${api.id}`,
    "Here is some useful information about the environment you are running in:",
    "<env>",
    `  Working directory: ${directory}`,
    // Outside of git, the worktree is the root of the disk, which is no place to work in.
    `  Workspace root folder: ${project.vcs === "git" ? worktree : directory}`,
    `  Is directory a git repo: ${project.vcs === "git" ? "yes" : "no"}`,
    `  Platform: ${platform()}`,
    `  Today's date: ${now.toDateString()}`,
    "</env>"
  ].join("\n")

/** References belong to the second runtime, which isn't loaded for a folder without any. */
const referencesOf = Effect.fnUntraced(function* (locations: LocationServiceMap["Service"]) {
  const config = yield* locations.service(ConfigV2)
  if (!settingsOf(yield* config.entries()).some(({ references }) => references !== undefined)) return undefined
  const { ReferenceV2 } = yield* Effect.promise(() => import("#server/config/v2/reference/reference.ts"))
  const services = yield* locations.runtime(yield* currentLocation)
  return referenceText(yield* Context.getUnsafe(services, ReferenceV2).list())
})

function instructionText(servers: readonly ServerInstructions[], ruleset: PermissionRuleset) {
  const usable = servers.filter(({ tools }) => tools.length === 0 || disabled(tools, ruleset).size < tools.length)
  if (usable.length === 0) return undefined
  return [
    "<mcp_instructions>",
    ...usable.flatMap(({ name, instructions }) => [
      `  <server name="${name}">`,
      ...instructions.split("\n").map((line) => `    ${line}`),
      "  </server>"
    ]),
    "</mcp_instructions>"
  ].join("\n")
}
