// What every request tells the model about its surroundings.

import { platform } from "node:os"
import { Context, Effect, Layer } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { escapeHtml } from "#common/html.ts"
import { type PermissionRuleset } from "#common/permission.ts"
import { type ProviderModel } from "#common/provider.ts"
import { type SkillInfo } from "#common/skill.ts"
import { disabled, merge } from "#server/config/permission/rule.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { MCP, type ServerInstructions } from "#server/mcp/mcp.ts"
import { currentInstance, type Instance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class SystemPrompt extends Context.Service<
  SystemPrompt,
  {
    readonly environment: (model: ProviderModel) => Effect.Effect<ReadonlyArray<string>>
    /** The skills that the agent can load, unless it has no use of the skill tool. */
    readonly skills: (agent: AgentInfo, permission?: PermissionRuleset) => Effect.Effect<string | undefined>
    /** The instructions of connected outside servers, if this agent can use any of their tools. */
    readonly mcp: (agent: AgentInfo, permission?: PermissionRuleset) => Effect.Effect<string | undefined>
  }
>()("@kestrune/SystemPrompt") {
  static readonly layer = Layer.effect(SystemPrompt, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SystemPrompt,
    layer: SystemPrompt.layer,
    dependencies: [MCP.node, Skill.node]
  })
}

function* make() {
  const servers = yield* MCP
  const skills = yield* Skill
  return SystemPrompt.of({
    environment: Effect.fn("SystemPrompt.environment")(function* (model) {
      return [environmentText(model, yield* currentInstance, new Date())]
    }),
    skills: Effect.fn("SystemPrompt.skills")(function* (agent, session = []) {
      const permission = merge(agent.permission, session)
      if (disabled(["skill"], permission).size > 0) return undefined
      return [
        "Skills provide specialized instructions and workflows for specific tasks.",
        "Use the skill tool to load a skill when a task matches its description.",
        fmt(yield* skills.available({ permission }))
      ].join("\n")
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
    `  Workspace root folder: ${worktree}`,
    `  Is directory a git repo: ${project.vcs === "git" ? "yes" : "no"}`,
    `  Platform: ${platform()}`,
    `  Today's date: ${now.toDateString()}`,
    "</env>"
  ].join("\n")

const fmt = (skills: ReadonlyArray<SkillInfo>) => {
  const described = skills.filter(({ description }) => description !== undefined)
  if (described.length === 0) return "No skills are currently available."
  return [
    "<available_skills>",
    ...described
      .toSorted((one, other) => one.name.localeCompare(other.name))
      .flatMap(({ name, description, location }) => [
        "  <skill>",
        `    <name>${name}</name>`,
        `    <description>${description}</description>`,
        `    <location>${escapeHtml(location)}</location>`,
        "  </skill>"
      ]),
    "</available_skills>"
  ].join("\n")
}

const instructionText = (servers: ReadonlyArray<ServerInstructions>, ruleset: PermissionRuleset) => {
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
