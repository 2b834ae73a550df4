// Routes for the configuration of a folder and its providers.

import { Effect, Record, Schema } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { isRecord } from "#common/json.ts"
import { ConfigInfo } from "#common/records/config/config.ts"
import { ConfigProblem } from "#common/records/config/problem.ts"
import { ConfigProviders } from "#common/records/provider.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { defaultAgent } from "#server/config/agent/default.ts"
import { Config } from "#server/config/config.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { InstanceContextMiddleware, markInstanceForDisposal } from "#server/http/instance-context.ts"
import { api, operation, sendUnvalidated } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { isSensitiveName } from "#server/llm/secrets.ts"
import { Shell } from "#server/project/shell/shell.ts"
import { defaultModelIDs } from "#server/provider/model/choice.ts"
import { Provider } from "#server/provider/provider.ts"
import { toPublicInfo } from "#server/provider/public-info.ts"
import { ToolRegistry } from "#server/tool/registry.ts"

const query = WorkspaceRoutingQuery

export const ConfigGroup = HttpApiGroup.make("config")
  .add(
    HttpApiEndpoint.get("get", "/config", {
      query,
      success: ConfigInfo.annotate({ description: "Get config info" })
    }).annotateMerge(operation("config.get", "Get configuration")),
    HttpApiEndpoint.patch("update", "/config", {
      query,
      payload: ConfigInfo,
      success: ConfigInfo.annotate({ description: "Successfully updated config" })
    }).annotateMerge(operation("config.update", "Update configuration")),
    HttpApiEndpoint.get("problems", "/config/problems", {
      query,
      success: Schema.Array(ConfigProblem)
    }).annotateMerge(
      operation(
        "config.problems",
        "List what is left out of the configuration",
        "The errors of agents, commands, skills, plugins and tools that can't be loaded. Everything else works without them."
      )
    ),
    HttpApiEndpoint.get("providers", "/config/providers", { query, success: ConfigProviders }).annotateMerge(
      operation("config.providers", "List config providers")
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "config", description: "Experimental HttpApi config routes." }))

export const ConfigHandlers = HttpApiBuilder.group(api.add(ConfigGroup), "config", (handlers) =>
  handlers.handleAll({
    // Values that plugins have added may not match the schema.
    get: Effect.fn("ConfigHttpApi.get")(() =>
      sendUnvalidated(Config.use((config) => Effect.map(config.getPublic(), withoutSecretKeys)))
    ),
    // Uninterruptible: if the client disconnects, the file must not be changed while the folder keeps its old settings.
    update: Effect.fn("ConfigHttpApi.update")(function* ({ payload, request }) {
      yield* Effect.orDie(Config.use((config) => config.update(payload)))
      if (Object.keys(payload).length > 0) yield* markInstanceForDisposal
      // Returns the requested change, not the merged configuration.
      return HttpServerResponse.jsonUnsafe(yield* Effect.orDie(request.json))
    }, Effect.uninterruptible),
    problems: Effect.fn("ConfigHttpApi.problems")(function* () {
      const found = yield* Effect.all([
        Config.use((config) => config.leftOut()),
        Skill.use((skills) => skills.leftOut()),
        Plugin.use((plugins) => plugins.leftOut()),
        ToolRegistry.use((tools) => tools.leftOut()),
        findUnknownNames
      ])
      return found.flat().map((error) => error.toObject())
    }),
    providers: Effect.fn("ConfigHttpApi.providers")(function* () {
      const list = yield* Provider.use((providers) => providers.list())
      const publicConfig = yield* Config.use((config) => config.getPublic())
      return {
        providers: Object.values(list).map((provider) => toPublicInfo(provider, publicConfig)),
        default: defaultModelIDs(list)
      }
    })
  })
)

/** Finds settings that name an agent or a program that isn't there, so that another one is used. */
const findUnknownNames = Effect.gen(function* () {
  const config = yield* Config
  const { default_agent: agent, shell } = yield* config.get()
  const agents = yield* Agent.use((agents) => agents.list())
  const unknownNames = [
    ...(agent !== undefined && defaultAgent(agents, agent)?.name !== agent ? ["default_agent" as const] : []),
    ...(shell !== undefined && !Shell.exists(shell) ? ["shell" as const] : [])
  ]
  return yield* Effect.forEach(unknownNames, (setting) =>
    Effect.map(config.sourceOf(setting), (path = "") => {
      const message = setting === "shell" ? "There is no such program" : "There is no such agent to talk with"
      return new ConfigInvalidError({ path, issues: [{ path: [setting], message }] })
    })
  )
})

/** These sections are passed to other programs and computers. In others, such a name may be a pattern or a folder. */
const sectionsWithKeys = ["provider", "mcp", "lsp", "formatter"] as const

/**
 * Removes keys that are stored in the file as plain text. A client can send the response back without losing them,
 * since a change keeps all members that it doesn't contain.
 */
export const withoutSecretKeys = (config: ConfigInfo): ConfigInfo => ({
  ...config,
  ...Object.fromEntries(
    sectionsWithKeys.flatMap((name) => (config[name] === undefined ? [] : [[name, withoutPlainSecrets(config[name])]]))
  )
})

function withoutPlainSecrets<Settings>(settings: Settings, owner = ""): Settings {
  if (!isRecord(settings)) return settings
  // Variables can have any name, and most of those that are passed to a program are keys.
  const isEnvironment = owner === "environment" || owner === "env"
  const isKey = (value: unknown, name: string) =>
    typeof value === "string" && (isEnvironment || isSensitiveName(name)) && !/\{(env|file):/.test(value)
  return Record.map(
    Record.filter(settings, (value, name) => !isKey(value, name)),
    (value, name) => withoutPlainSecrets(value, name)
  ) as Settings
}
