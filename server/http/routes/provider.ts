// The providers of models: those that can be used, and those that could be.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { ProviderInfo } from "#common/provider.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace-routing.ts"
import { defaultModelIDs } from "#server/provider/model-choice.ts"
import { Provider } from "#server/provider/provider.ts"
import { toPublicInfo } from "#server/provider/registry.ts"

const ProviderList = Schema.Struct({
  all: Schema.Array(ProviderInfo),
  default: Schema.Record(Schema.String, Schema.String),
  connected: Schema.Array(Schema.String)
}).annotate({ description: "List of providers" })

export const ProviderGroup = HttpApiGroup.make("provider")
  .add(
    HttpApiEndpoint.get("list", "/provider", { query: WorkspaceRoutingQuery, success: ProviderList }).annotateMerge(
      operation(
        "provider.list",
        "List providers",
        "Get a list of all available AI providers, including both available and connected ones."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "provider", description: "Experimental HttpApi provider routes." }))

export const ProviderHandlers = HttpApiBuilder.group(api.add(ProviderGroup), "provider", (handlers) =>
  handlers.handle("list", list)
)

const list = Effect.fn("ProviderHttpApi.list")(function* () {
  const { disabled_providers: disabled = [], enabled_providers: enabled } = yield* Config.use((config) => config.get())
  const providers = yield* Provider
  const usable = yield* providers.list()
  const credentials = yield* Auth.use((auth) => auth.all())

  const offered = Object.entries(yield* providers.catalog()).filter(
    ([id]) => (enabled === undefined || enabled.includes(id)) && !disabled.includes(id)
  )
  const all = { ...Object.fromEntries(offered), ...usable }
  return {
    all: Object.values(all).map(toPublicInfo),
    default: defaultModelIDs(all),
    connected: Object.keys(all).filter((id) => id in usable || id in credentials)
  }
})
