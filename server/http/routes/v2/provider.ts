// Routes for the providers and models of a location. Keys are never sent.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { ModelV2, ProviderV2 } from "#common/records/v2/provider.ts"
import { api, operation } from "#server/http/route.ts"
import { Located, LocationMiddleware, withLocation } from "#server/http/v2/location.ts"
import { LocationQuery } from "#server/http/workspace/routing.ts"
import { plainCopy } from "#server/provider/public-info.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"

/**
 * Declared as a schema so that the get endpoint can list it among its errors and answer with
 * status 404 and both fields.
 */
class ProviderNotFoundError extends Schema.TaggedError<ProviderNotFoundError>()(
  "ProviderNotFoundError",
  { providerID: Schema.String, message: Schema.String },
  { httpApiStatus: 404 }
) {}

const query = LocationQuery

/**
 * All four routes take the location from the query and answer with it beside the data. The data of
 * the default model is an optional key, because a location may have no default. That is a normal
 * answer, unlike an unknown provider ID, which is an error.
 */
export const ProviderGroup = HttpApiGroup.make("server.provider")
  .add(
    HttpApiEndpoint.get("list", "/api/provider", { query, success: Located(Schema.Array(ProviderV2)) }).annotateMerge(
      operation(
        "v2.provider.list",
        "List providers",
        "Retrieve active AI providers so clients can show provider availability and configuration."
      )
    ),
    HttpApiEndpoint.get("get", "/api/provider/:providerID", {
      params: { providerID: Schema.String },
      query,
      success: Located(ProviderV2),
      error: ProviderNotFoundError
    }).annotateMerge(
      operation(
        "v2.provider.get",
        "Get provider",
        "Retrieve a single AI provider so clients can inspect its availability and endpoint settings."
      )
    ),
    HttpApiEndpoint.get("models", "/api/model", { query, success: Located(Schema.Array(ModelV2)) }).annotateMerge(
      operation("v2.model.list", "List models", "Retrieve available models ordered by release date.")
    ),
    HttpApiEndpoint.get("defaultModel", "/api/model/default", {
      query,
      success: Located(Schema.optionalKey(ModelV2))
    }).annotateMerge(
      operation("v2.model.default", "Get default model", "The model that is taken where nobody names one.")
    )
  )
  .middleware(LocationMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "providers", description: "Experimental provider routes." }))

/**
 * Each handler passes what the catalog returns through plainCopy before it is sent. A new route
 * that returns providers or models has to do the same, since nothing later in these handlers would
 * do it.
 */
export const ProviderHandlers = HttpApiBuilder.group(api.add(ProviderGroup), "server.provider", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("ProviderV2HttpApi.list")(() =>
      withLocation(CatalogV2.use(({ provider }) => Effect.map(provider.available(), plainCopy)))
    ),
    get: Effect.fn("ProviderV2HttpApi.get")(function* ({ params: { providerID } }) {
      // The lookup happens before withLocation, so an unknown ID fails without building an answer
      // around the location.
      const found = yield* CatalogV2.use(({ provider }) => provider.get(providerID))
      // The provider is already known at this point; Effect.succeed only gives withLocation the
      // effect that it expects.
      if (found !== undefined) return yield* withLocation(Effect.succeed(plainCopy(found)))
      return yield* new ProviderNotFoundError({ providerID, message: `Provider not found: ${providerID}` })
    }),
    models: Effect.fn("ProviderV2HttpApi.models")(() =>
      withLocation(CatalogV2.use(({ model }) => Effect.map(model.available(), plainCopy)))
    ),
    defaultModel: Effect.fn("ProviderV2HttpApi.defaultModel")(function* () {
      // The result is taken apart because data may be undefined. The copy is then made only for a
      // real model, and without one the answer is just { location }: the data key is left out, as
      // the optional key in the schema requires, instead of being set to undefined.
      const { location, data } = yield* withLocation(CatalogV2.use(({ model }) => model.default()))
      return { location, ...(data !== undefined && { data: plainCopy(data) }) }
    })
  })
)
