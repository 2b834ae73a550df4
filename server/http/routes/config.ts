// The configuration of a folder, and the providers that it gives.

import { Effect, Record } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { ConfigInfo } from "#common/config/config.ts"
import { isRecord } from "#common/json.ts"
import { ConfigProviders } from "#common/provider.ts"
import { Config } from "#server/config/config.ts"
import { InstanceContextMiddleware, markInstanceForDisposal } from "#server/http/instance-context.ts"
import { api, asStored, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { isSensitiveName } from "#server/llm/secrets.ts"
import { defaultModelIDs } from "#server/provider/model/choice.ts"
import { Provider } from "#server/provider/provider.ts"
import { toPublicInfo } from "#server/provider/public-info.ts"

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
    HttpApiEndpoint.get("providers", "/config/providers", { query, success: ConfigProviders }).annotateMerge(
      operation("config.providers", "List config providers")
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "config", description: "Experimental HttpApi config routes." }))

export const ConfigHandlers = HttpApiBuilder.group(api.add(ConfigGroup), "config", (handlers) =>
  handlers.handleAll({
    // What a plugin has added need not fit the schema.
    get: Effect.fn("ConfigHttpApi.get")(() =>
      asStored(Config.use((config) => Effect.map(config.getPublic(), withoutKeys)))
    ),
    // A client that hangs up must not leave the file changed and the folder open with the old settings.
    update: Effect.fn("ConfigHttpApi.update")(function* ({ payload, request }) {
      yield* Effect.orDie(Config.use((config) => config.update(payload)))
      if (Object.keys(payload).length > 0) yield* markInstanceForDisposal
      // What was asked for, and not what became of it together with the rest.
      return HttpServerResponse.jsonUnsafe(yield* Effect.orDie(request.json))
    }, Effect.uninterruptible),
    providers: Effect.fn("ConfigHttpApi.providers")(function* () {
      const list = yield* Provider.use((providers) => providers.list())
      const written = yield* Config.use((config) => config.getPublic())
      return {
        providers: Object.values(list).map((provider) => toPublicInfo(provider, written)),
        default: defaultModelIDs(list)
      }
    })
  })
)

/** What these sections hold is handed to other programs and computers. Elsewhere a name may be a pattern or a folder's. */
const sectionsWithKeys = ["provider", "mcp", "lsp", "formatter"] as const

/**
 * A key that stands in the file itself has no placeholder to show, and is for the server alone. A client can send back
 * what it got: a change keeps every member that it doesn't name.
 */
export const withoutKeys = (config: ConfigInfo): ConfigInfo => ({
  ...config,
  ...Object.fromEntries(
    sectionsWithKeys.flatMap((name) => (config[name] === undefined ? [] : [[name, withoutLiteralKeys(config[name])]]))
  )
})

function withoutLiteralKeys<Settings>(settings: Settings, owner = ""): Settings {
  if (!isRecord(settings)) return settings
  // The names of variables are free, and most of those that a program is given are keys.
  const isEnvironment = owner === "environment" || owner === "env"
  const isKey = (value: unknown, name: string) =>
    typeof value === "string" && (isEnvironment || isSensitiveName(name)) && !/\{(env|file):/.test(value)
  return Record.map(
    Record.filter(settings, (value, name) => !isKey(value, name)),
    (value, name) => withoutLiteralKeys(value, name)
  ) as Settings
}
