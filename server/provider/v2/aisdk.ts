// Creates toolkit models from the catalogue's models. The hooks of plugins load the provider packages.

import { Cause, Context, Effect, Layer, Schema, type Scope } from "effect"
import { isRecord, parseJson } from "#common/json.ts"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import { draftOf } from "#server/config/plugin/draft.ts"
import type { LanguageEvent, SDKEvent, ToolkitHook, ToolkitSDK } from "#server/config/v2/plugin/provider-host.ts"
import { Package } from "#server/provider/package.ts"
import { modelFetch } from "#server/provider/request/model-fetch.ts"
import { withKeyPlaceholder, withoutKeyPlaceholder } from "#server/provider/sdk/key-placeholder.ts"
import { withStandardEvents } from "#server/provider/toolkit/standard-stream.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import type { Registration } from "#server/runtime/registry/state.ts"

/**
 * The one error with which `language` fails, whatever went wrong. It names the provider, so that
 * the user knows which entry to look at.
 */
class InitError extends Schema.TaggedError<InitError>()("AISDK.InitError", {
  providerID: Schema.String,
  cause: Schema.Defect()
}) {
  override get message() {
    // An Error adds its own text, as in `The provider "lab" cannot be used: Unsupported api
    // native`. Any other cause just ends the sentence.
    const reason = this.cause instanceof Error ? `: ${this.cause.message}` : "."
    return `The provider "${this.providerID}" cannot be used${reason}`
  }
}

/**
 * Adding a hook requires a scope, whose closing removes it. The returned registration can remove
 * it earlier.
 */
type AddHook<Event> = (hook: ToolkitHook<Event>) => Effect.Effect<Registration, never, Scope.Scope>

export class AISDK extends Context.Service<
  AISDK,
  {
    /**
     * Hooks run in the order in which they were added, and see the results of earlier ones. They are removed when the
     * caller's scope closes.
     */
    readonly hook: { readonly sdk: AddHook<SDKEvent>; readonly language: AddHook<LanguageEvent> }
    /**
     * Runs just the hooks, without the caches. They change the event in place, and the same object
     * is returned.
     */
    readonly runSDK: (event: SDKEvent) => Effect.Effect<SDKEvent, unknown>
    readonly runLanguage: (event: LanguageEvent) => Effect.Effect<LanguageEvent, unknown>
    /** Cached for each model and variant. */
    readonly language: (model: ModelV2) => Effect.Effect<unknown, InitError>
  }
>()("@kestrune/v2/AISDK") {
  static readonly layer = Layer.sync(AISDK, make)
  static readonly node = LayerNode.makeLocationNode({ service: AISDK, layer: AISDK.layer })
}

/**
 * Keeps two caches for as long as the service lives: SDKs by provider, api and options, and
 * finished models by their ids. Removing a hook empties neither, so models that are already known
 * keep working.
 */
function make() {
  const sdkHooks = hookList<SDKEvent>()
  const languageHooks = hookList<LanguageEvent>()
  const clients = new Map<string, ToolkitSDK>()
  const languages = new Map<string, unknown>()

  // Creates a model in two steps: hooks supply an SDK for the package, then other hooks may supply
  // the model itself.
  const makeLanguage = Effect.fnUntraced(function* (model: ModelV2) {
    const { api, providerID } = model
    if (api.type !== "aisdk") return yield* refuse(`Unsupported api ${api.type}`)
    const options = prepareOptions(model, api)
    // Contains no fetch function, because JSON leaves functions out.
    const key = JSON.stringify({ providerID, api, options })
    // Both kinds of hook get this same object, so a hook for models sees what a hook for SDKs
    // changed in it.
    const editable = draftOf(model)
    // The hooks run only if no SDK is known for the key. The key includes the api's id, so two
    // catalogue models share an SDK only if they also use the same id at the provider.
    const sdk = clients.get(key) ?? (yield* sdkHooks.run({ model: editable, package: api.package, options })).sdk
    // Refuses before anything is stored, so a later attempt asks the hooks again, for example
    // after a plugin was loaded.
    if (sdk === undefined) return yield* refuse("No AISDK provider plugin returned an SDK")
    clients.set(key, sdk)
    const { language } = yield* languageHooks.run({ model: editable, sdk, options })
    // A hook's model takes precedence. Otherwise the SDK gets the provider's id for the model,
    // which may differ from the catalogue's id.
    return language ?? sdk.languageModel(api.id)
  })

  return AISDK.of({
    hook: {
      sdk: Effect.fn("AISDK.hook")(sdkHooks.add),
      language: Effect.fn("AISDK.hook")(languageHooks.add)
    },
    runSDK: sdkHooks.run,
    runLanguage: languageHooks.run,
    language: Effect.fn("AISDK.language")(function* (model) {
      const {
        providerID,
        id,
        request: { variant = "default" }
      } = model
      const key = `${providerID}/${id}/${variant}`
      // Asks with `has`, because the type of a cached model is unknown and a stored undefined
      // would look like a missing entry.
      if (languages.has(key)) return languages.get(key)
      // Catches defects as well as failures, since a package may throw anywhere. An interruption
      // is passed on as such, because it says nothing about the provider. Failures skip the `set`
      // below and are not cached.
      const language = yield* Effect.catchCause(makeLanguage(model), (cause) =>
        Cause.hasInterruptsOnly(cause) ? Effect.interrupt : new InitError({ providerID, cause: Cause.squash(cause) })
      )
      languages.set(key, language)
      return language
    })
  })
}

const refuse = (message: string) => Effect.fail(new Error(message))

function hookList<Event>() {
  // Replaced as a whole and never changed in place, so a run that has begun keeps its own list
  // while hooks are added or removed.
  let hooks: readonly ToolkitHook<Event>[] = []
  const add: AddHook<Event> = (hook) =>
    Effect.gen(function* () {
      hooks = [...hooks, hook]
      // Removing a hook that is already gone changes nothing, so the finalizer may still run after
      // a caller has disposed of it early.
      const dispose = Effect.sync(() => {
        hooks = hooks.filter((other) => other !== hook)
      })
      yield* Effect.addFinalizer(() => dispose)
      return { dispose }
    })
  // Runs the hooks one after another, and the first failure stops the rest. A hook may return
  // nothing, which counts as success. `suspend` turns an exception that a hook throws into a
  // defect of the effect.
  const run = (event: Event): Effect.Effect<Event, unknown> =>
    Effect.as(
      Effect.forEach(hooks, (hook) => Effect.suspend(() => hook(event) ?? Effect.void), { discard: true }),
      event
    )
  return { add, run }
}

type ToolkitApi = Extract<ModelV2["api"], { readonly type: "aisdk" }>

/**
 * Returns the settings for the model's package. They include fields for the request's body, which the package sends.
 */
export function prepareOptions({ providerID, request }: ModelV2, api: ToolkitApi): Record<string, unknown> {
  // Later entries win: settings such as `name` replace the provider's id, the request's body
  // replaces settings, and the api's URL replaces any `baseURL`. Headers are merged one by one,
  // with the request's last. `chunkTimeout` and `fetch` are taken out because only the wrapped
  // fetch function below uses them.
  const { chunkTimeout, fetch, ...settings } = {
    name: providerID,
    ...api.settings,
    ...request.body,
    headers: { ...(api.settings?.["headers"] as object | undefined), ...request.headers },
    ...(api.url !== undefined && { baseURL: api.url })
  } as Record<string, unknown>
  const { timeout, baseURL } = settings
  // `timeout` and `baseURL` are only read here, so the package receives them too. A limit of false
  // means that none was set.
  const limits = { timeout, headerTimeout: false, chunkTimeout: chunkTimeout ?? false, fetch, baseURL }
  const send = withStandardEvents(modelFetch(limits))
  // A request passes from the outside inwards: the key placeholder first, then the item ids, then
  // the stream normaliser, and last the function that sends it.
  const sendWithKey = withoutKeyPlaceholder(storesItems(api.package) ? withoutItemIDs(send) : send)
  // `fetch` comes last, so that nothing in the settings replaces the wrapped function.
  return { ...withKeyPlaceholder(api.package, settings), fetch: sendWithKey }
}

const storesItems = (npm: string) => [Package.openai, Package.azure, Package.mantle].some((known) => known.npm === npm)

/** Removes item ids, because a server that stores nothing would not find the items. */
const withoutItemIDs =
  (send: typeof fetch): typeof fetch =>
  (input, init) => {
    const body = init?.method === "POST" && typeof init.body === "string" ? parseJson(init.body) : undefined
    // Only an explicit `store: true` keeps the ids; a missing value counts as not stored. Bodies
    // without a list of items are sent unchanged.
    if (!isRecord(body) || body["store"] === true || !Array.isArray(body["input"])) return send(input, init)
    const items = body["input"].map((item: unknown) => {
      if (!isRecord(item)) return item
      const { id: _, ...rest } = item
      return rest
    })
    // Copies `init` instead of changing the caller's object. `JSON.stringify` adds no spaces, so
    // the normaliser still finds `"stream":true` in the new body.
    return send(input, { ...init, body: JSON.stringify({ ...body, input: items }) })
  }
