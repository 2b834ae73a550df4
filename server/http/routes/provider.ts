// Routes for model providers and the sign-in to them.

import { Effect, Schema } from "effect"
import { HttpServerRequest, HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { parseBaseURL } from "#common/provider/provider-address.ts"
import { DiscoveryInput, DiscoveryResult } from "#common/records/model-discovery.ts"
import {
  ProviderAuthFailure,
  ProviderAuthMethod,
  ProviderAuthorization,
  ProviderAuthorizeInput,
  ProviderCallbackInput
} from "#common/records/provider-auth.ts"
import { type ProviderInfo, ProviderList } from "#common/records/provider.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { ProviderAuth, type SignInError } from "#server/provider/auth.ts"
import { ModelLists } from "#server/provider/list/lists.ts"
import { defaultModelIDs } from "#server/provider/model/choice.ts"
import { Provider } from "#server/provider/provider.ts"
import { toPublicInfo } from "#server/provider/public-info.ts"
import { isEnabled } from "#server/provider/registry/registry.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

const query = WorkspaceRoutingQuery
/**
 * Both OAuth endpoints spread this, so they take the same path parameter and answer a failed
 * sign-in with status 400 and a ProviderAuthFailure body.
 */
const signIn = { params: { providerID: Schema.String }, query, error: HttpApiSchema.status(400)(ProviderAuthFailure) }

/**
 * The order of the calls matters: middleware covers the endpoints that the group has at that
 * moment. The first four endpoints get the folder and workspace middleware, while "models", added
 * afterwards, runs without them. Moving it up would make it depend on a folder.
 */
export const ProviderGroup = HttpApiGroup.make("provider")
  .add(
    HttpApiEndpoint.get("list", "/provider", {
      query,
      headers: { "x-quorvel-model-prices": Schema.optionalKey(Schema.String) },
      success: ProviderList
    }).annotateMerge(
      operation(
        "provider.list",
        "List providers",
        "Get a list of all available AI providers, including both available and connected ones."
      )
    ),
    HttpApiEndpoint.get("auth", "/provider/auth", {
      query,
      success: Schema.Record(Schema.String, Schema.Array(ProviderAuthMethod)).annotate({
        description: "Provider auth methods"
      })
    }).annotateMerge(
      operation(
        "provider.auth",
        "Get provider auth methods",
        "Retrieve available authentication methods for all AI providers."
      )
    ),
    HttpApiEndpoint.post("authorize", "/provider/:providerID/oauth/authorize", {
      ...signIn,
      payload: ProviderAuthorizeInput,
      success: Schema.NullOr(ProviderAuthorization).annotate({ description: "Authorization URL and method" })
    }).annotateMerge(
      operation(
        "provider.oauth.authorize",
        "Start OAuth authorization",
        "Start the OAuth authorization flow for a provider."
      )
    ),
    HttpApiEndpoint.post("callback", "/provider/:providerID/oauth/callback", {
      ...signIn,
      payload: ProviderCallbackInput,
      success: Schema.Boolean.annotate({ description: "OAuth callback processed successfully" })
    }).annotateMerge(
      operation(
        "provider.oauth.callback",
        "Handle OAuth callback",
        "Handle the OAuth callback from a provider after user authorization."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  // Needs no folder: the service isn't connected yet.
  .add(
    HttpApiEndpoint.post("models", "/provider/models", {
      payload: DiscoveryInput,
      success: DiscoveryResult
    }).annotateMerge(
      operation(
        "provider.models",
        "List the models of a service",
        "Asks an OpenAI-compatible service that need not be connected yet."
      )
    )
  )
  .annotateMerge(OpenApi.annotations({ title: "provider", description: "Experimental HttpApi provider routes." }))

/**
 * The prices header counts only if it is exactly "1"; another value or none means a list without
 * prices. "authorize" is registered as raw because it reads the body and builds the response
 * itself, while the other handlers return values that the endpoint's schema encodes.
 */
export const ProviderHandlers = HttpApiBuilder.group(api.add(ProviderGroup), "provider", (handlers) =>
  handlers
    .handle("list", ({ headers }) => list(headers["x-quorvel-model-prices"] === "1"))
    .handle("auth", () => methods())
    .handleRaw("authorize", ({ params }) => authorize(params.providerID))
    .handle("callback", ({ params, payload }) => callback(params.providerID, payload))
    .handle("models", ({ payload }) => listModels(payload))
)

/**
 * Taking keyOf out of the input keeps it from being passed on to the model lists, which get the
 * address and a resolved key.
 */
const listModels = Effect.fn("ProviderHttpApi.models")(function* ({ keyOf, ...input }: DiscoveryInput) {
  // With keyOf, a key in the input is ignored, even if the lookup returns an empty text. Without
  // it, the input's own key is used, which may be undefined.
  const apiKey = keyOf === undefined ? input.apiKey : yield* storedKey(keyOf, input.baseURL)
  return yield* ModelLists.use((lists) => lists.fetch({ ...input, apiKey }))
})

/** Returns an empty text if there is no key, or if it is meant for another origin. */
const storedKey = Effect.fnUntraced(function* (providerID: string, baseURL: string) {
  // Reads the global configuration, because this request runs outside the folder middleware.
  const { provider } = yield* Config.use((config) => config.getGlobal())
  const { options } = provider?.[providerID] ?? {}
  const origin = parseBaseURL(options?.baseURL ?? "")?.origin
  // The first condition is needed because two addresses without an origin would compare as equal,
  // undefined with undefined, and the key would be returned. Since just the origins are compared,
  // other parts of the two addresses may differ.
  if (origin === undefined || origin !== parseBaseURL(baseURL)?.origin) return ""
  const credential = yield* Auth.use((auth) => auth.get(providerID))
  // A key in the configuration takes precedence over the stored credential. A credential of
  // another type than "api" yields an empty text.
  return options?.apiKey ?? (credential?.type === "api" ? credential.key : "")
})

/**
 * Merges the catalog with the usable providers, then derives three views from the result: the
 * public records, the default models and the ids of connected providers.
 */
const list = Effect.fn("ProviderHttpApi.list")(function* (wantsPrices: boolean) {
  const providers = yield* Provider
  const usableProviders = yield* providers.list()
  const config = yield* Config.use((config) => config.getPublic())
  const credentials = yield* Auth.use((auth) => auth.all())

  // The enabled check applies to catalog entries alone. Usable providers are merged in below
  // without passing through it.
  const offeredProviders = Object.entries(yield* providers.catalog()).filter(([id]) => isEnabled(config, id))
  // The usable providers come last, so that they replace catalog entries with the same id. With a
  // and b in the catalog, and b and c usable, the result has a from the catalog, and b and c as
  // usable.
  const all = { ...Object.fromEntries(offeredProviders), ...usableProviders }
  // The prices come from the usable record, not the catalog's, so there are none if this provider
  // isn't usable. Nothing is loaded unless the client has asked for it.
  const quorvelModelPrices = wantsPrices ? yield* pricesOf(usableProviders["quorvel"]) : undefined
  // The loader's result has an unknown type, so anything but an array is dropped. The prices go
  // into a copy, which leaves the provider's own options unchanged.
  const withPrices = (provider: ProviderInfo) =>
    provider.id === "quorvel" && Array.isArray(quorvelModelPrices)
      ? { ...provider, options: { ...provider.options, quorvelModelPrices } }
      : provider
  // Prices are added after the conversion to public info, so they don't pass through it. The
  // defaults are computed from the full records. A stored credential counts as connected only if
  // its provider is in the merged list: one for a disabled provider that isn't usable is left out.
  return {
    all: Object.values(all).map((provider) => withPrices(toPublicInfo(provider, config))),
    default: defaultModelIDs(all),
    connected: Object.keys(all).filter((id) => id in usableProviders || id in credentials)
  }
})

/** The desktop's plugin loads the prices. If that fails, the list is returned without them. */
function pricesOf(provider: ProviderInfo | undefined) {
  // Options can hold values of any kind, so the function is checked for before it is called. A
  // missing provider takes the same way out.
  const load = provider?.options["loadQuorvelModelPrices"]
  if (typeof load !== "function") return Effect.undefined
  // The async wrapper accepts a loader that returns a plain value as well as one that returns a
  // promise. A timeout ends up in the same handler as a failure: a warning is logged and the
  // result is undefined. The timeout ends just the waiting, as the loader gets no signal to stop.
  return Effect.tryPromise({ try: async (): Promise<unknown> => load(), catch: errorMessage }).pipe(
    Effect.timeout("10 seconds"),
    Effect.catch((error) => Effect.as(Effect.logWarning("no model prices", { error: errorMessage(error) }), undefined))
  )
}

const methods = Effect.fn("ProviderHttpApi.auth")(() => ProviderAuth.use((auth) => auth.methods()))

/** Parses the body itself, so that an invalid one causes the same kind of error as other mistakes in a sign-in. */
const authorize = Effect.fn("ProviderHttpApi.authorize")(function* (providerID: string) {
  const request = yield* HttpServerRequest.HttpServerRequest
  // A body that can't be read is treated as a defect, not as a mistake of the client. Malformed
  // JSON and a wrong shape both become the plain BadRequest, without details of the parsing.
  const input = yield* Effect.mapError(decodeAuthorizeInput(yield* Effect.orDie(request.text)), () => badRequest)
  const auth = yield* ProviderAuth
  const authorization = yield* Effect.mapError(auth.authorize({ providerID, ...input }), toAuthFailure)
  // JSON has no undefined, so a missing authorization is sent as null, which the endpoint's
  // success schema allows.
  return HttpServerResponse.jsonUnsafe(authorization ?? null)
})

/**
 * Parses and validates in one step, so both kinds of mistake arrive in the same error channel.
 */
const decodeAuthorizeInput = Schema.decodeUnknownEffect(Schema.fromJsonString(ProviderAuthorizeInput))

/**
 * Here the framework has already decoded the body, unlike in authorize. The result is true
 * whenever the service doesn't fail, since failures leave through the error channel.
 */
const callback = Effect.fn("ProviderHttpApi.callback")(function* (providerID: string, input: ProviderCallbackInput) {
  const auth = yield* ProviderAuth
  yield* Effect.mapError(auth.callback({ providerID, ...input }), toAuthFailure)
  return true
})

const badRequest: ProviderAuthFailure = { name: "BadRequest", data: {} }

/**
 * Passes on just the fields that a client can use for each kind of error. A failed callback gets
 * empty data, so its cause isn't sent. Errors without a case of their own become BadRequest, as an
 * invalid body does in authorize.
 */
function toAuthFailure(error: SignInError): ProviderAuthFailure {
  switch (error._tag) {
    case "ProviderAuthOauthMissing":
    case "ProviderAuthOauthCodeMissing":
      return { name: error._tag, data: { providerID: error.providerID } }
    case "ProviderAuthOauthCallbackFailed":
      return { name: error._tag, data: {} }
    case "ProviderAuthValidationFailed":
      return { name: error._tag, data: { field: error.field, message: error.message } }
    default:
      return badRequest
  }
}
