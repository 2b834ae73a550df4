// Routes for the state of an open folder: its paths, agents, commands and skills.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { AgentInfo } from "#common/records/agent.ts"
import { CommandInfo } from "#common/records/command.ts"
import { Paths } from "#common/records/server.ts"
import { SkillInfo } from "#common/records/skill.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { Command } from "#server/config/command/command.ts"
import { Config } from "#server/config/config.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { InstanceContextMiddleware, markInstanceForDisposal } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"

/**
 * The short name lets the endpoints below use the shorthand property.
 */
const query = WorkspaceRoutingQuery

/**
 * These handlers read the state of an opened instance, hence InstanceContextMiddleware and not the
 * FolderMiddleware of the file routes.
 */
export const InstanceGroup = HttpApiGroup.make("instance")
  .add(
    HttpApiEndpoint.post("dispose", "/instance/dispose", { query, success: Schema.Boolean }).annotateMerge(
      operation("instance.dispose", "Dispose instance")
    ),
    HttpApiEndpoint.get("path", "/path", { query, success: Paths }).annotateMerge(operation("path.get", "Get paths")),
    HttpApiEndpoint.get("agent", "/agent", { query, success: Schema.Array(AgentInfo) }).annotateMerge(
      operation("app.agents", "List agents")
    ),
    HttpApiEndpoint.get("command", "/command", { query, success: Schema.Array(CommandInfo) }).annotateMerge(
      operation("command.list", "List commands")
    ),
    HttpApiEndpoint.get("skill", "/skill", { query, success: Schema.Array(SkillInfo) }).annotateMerge(
      operation("app.skills", "List skills")
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "instance", description: "Routes about an open folder." }))

/**
 * `dispose` just sets a mark and answers true, so the answer doesn't mean that the instance is
 * already gone.
 */
export const InstanceHandlers = HttpApiBuilder.group(api.add(InstanceGroup), "instance", (handlers) =>
  handlers.handleAll({
    dispose: Effect.fn("InstanceHttpApi.dispose")(() => Effect.as(markInstanceForDisposal, true)),
    path: Effect.fn("InstanceHttpApi.path")(function* () {
      const { worktree, directory } = yield* currentInstance
      const { home, state, config } = Path
      // The fields are picked one by one, so a path added to `Path` or to the instance isn't sent
      // to clients by accident. The first three come from the global `Path`, the last two from the
      // instance of this request.
      return { home, state, config, worktree, directory }
    }),
    agent: Effect.fn("InstanceHttpApi.agent")(function* () {
      // An agent's options may contain a key that came from a placeholder.
      const { mode, agent } = yield* Config.use((config) => config.getPublic())
      // Later spreads win, so values of the public configuration replace those of the loaded
      // agent. With {key: 1, depth: 2} in the agent, {key: 3} under `mode` and {key: 4} under
      // `agent`, the result is {key: 4, depth: 2}. The merge is shallow: a nested object is
      // replaced as a whole. An agent that the configuration doesn't name keeps its options, as
      // spreading undefined adds nothing.
      return (yield* Agent.use((agents) => agents.list())).map((info) => ({
        ...info,
        options: { ...info.options, ...mode?.[info.name]?.options, ...agent?.[info.name]?.options }
      }))
    }),
    command: Effect.fn("InstanceHttpApi.command")(() => Command.use((commands) => commands.list())),
    skill: Effect.fn("InstanceHttpApi.skill")(() => Skill.use((skills) => skills.all()))
  })
)
