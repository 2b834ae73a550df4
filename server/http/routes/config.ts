// The configuration of a folder, and the providers that it gives.

import { Effect, Record, Schema } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { ConfigInfo } from "#common/config/config.ts"
import { ProviderInfo } from "#common/provider.ts"
import { Config } from "#server/config/config.ts"
import { InstanceContextMiddleware, markInstanceForDisposal } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace-routing.ts"
import { withoutSecrets } from "#server/llm/sensitive-name.ts"
import { defaultModelIDs } from "#server/provider/model-choice.ts"
import { Provider } from "#server/provider/provider.ts"
import { toPublicInfo } from "#server/provider/registry.ts"

const query = WorkspaceRoutingQuery

const ConfigProviders = Schema.Struct({
  providers: Schema.Array(ProviderInfo),
  default: Schema.Record(Schema.String, Schema.String)
}).annotate({ description: "List of providers" })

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
    get: Effect.fn("ConfigHttpApi.get")(function* () {
      return withoutKeys(yield* Config.use((config) => config.get()))
    }),
    // A client that hangs up must not leave the file changed and the folder open with the old settings.
    update: Effect.fn("ConfigHttpApi.update")(function* ({ payload, request }) {
      yield* Effect.orDie(Config.use((config) => config.update(payload)))
      yield* markInstanceForDisposal
      // What was asked for, and not what became of it together with the rest.
      return HttpServerResponse.jsonUnsafe(yield* Effect.orDie(request.json))
    }, Effect.uninterruptible),
    providers: Effect.fn("ConfigHttpApi.providers")(function* () {
      const list = yield* Provider.use((providers) => providers.list())
      return { providers: Object.values(list).map(toPublicInfo), default: defaultModelIDs(list) }
    })
  })
)

/** Providers and outside tools have keys in their settings. They are for the server alone. */
export const withoutKeys = ({ provider, mcp, ...config }: ConfigInfo): ConfigInfo => ({
  ...config,
  ...(provider !== undefined && { provider: Record.map(provider, providerWithoutKeys) }),
  ...(mcp !== undefined && { mcp: Record.map(mcp, withoutSecrets) })
})

/** The name of a model is no secret, whatever it sounds like. */
const providerWithoutKeys = ({ models, ...settings }: NonNullable<ConfigInfo["provider"]>[string]) => ({
  ...withoutSecrets(settings),
  ...(models !== undefined && { models: Record.map(models, withoutSecrets) })
})
