// Adapts plugins that use promises in place of effects.

import { AsyncLocalStorage } from "node:async_hooks"
import { Context, Effect, Scope } from "effect"
import type { IntegrationInputs, OAuthCredential, OAuthMethod } from "#common/records/v2/provider.ts"
import { withPluginTimeout } from "#server/config/plugin/loader.ts"
import { pluginError } from "#server/config/plugin/specifier.ts"
import type { PluginDefinition, PluginHost } from "#server/config/v2/plugin/host.ts"
import type {
  Authorization,
  IntegrationDraft,
  MethodDeclaration,
  OAuthImplementation
} from "#server/config/v2/plugin/provider-host.ts"
import type { Registration, Registry } from "#server/runtime/registry/state.ts"

/**
 * The value that `setup` returns is awaited and then dropped. A rejection or an exception makes
 * the load fail.
 */
export interface PromisePlugin {
  readonly id: string
  readonly setup: (context: PromiseHost) => unknown
}

type PromiseHost = ReturnType<typeof makePromiseHost>

/** Registrations belong to the plugin's scope, even if they are made later. */
export const fromPromise = ({ id, setup }: PromisePlugin): PluginDefinition => ({
  id,
  // The captured context contains the scope that the plugin manager provides for this load. The
  // host keeps it, so the plugin can still register things after `setup` has returned.
  effect: (host) =>
    Effect.flatMap(Effect.context<Scope.Scope>(), (context) =>
      runWithTimeout(() => setup(makePromiseHost(host, context)))
    )
})

/** The context of the fiber that runs the current callback. It reveals a transform that waits for its own registry. */
const callerContext = new AsyncLocalStorage<Context.Context<never>>()

type Awaitable<Value> = Value | Promise<Value>

/** Runs a plugin's function, which may return a promise or a value. */
const runPluginFunction = <A>(code: () => Awaitable<A>) =>
  Effect.contextWith((context: Context.Context<never>) =>
    Effect.tryPromise({ try: async () => await callerContext.run(context, code), catch: pluginError })
  )
/** Like `runPluginFunction`, with a timeout, for functions that a registry waits for. */
const runWithTimeout = <A>(code: () => Awaitable<A>) => withPluginTimeout(runPluginFunction(code))

/**
 * Built anew for each load, since it is bound to that load's scope. Effects of the host become
 * promises, and callbacks of the plugin become effects.
 */
function makePromiseHost(host: PluginHost, context: Context.Context<Scope.Scope>) {
  const scope = Context.get(context, Scope.Scope)
  // Inside a callback, the operation runs with the context of the fiber that called it, and
  // otherwise with that of the load. In both cases the scope is replaced by the plugin's, or a
  // registration made in a callback could end with the callback's own scope. Failures reject the
  // promise.
  const runInScope = <A, E>(operation: Effect.Effect<A, E, Scope.Scope>) =>
    Effect.runPromiseWith(Context.add(callerContext.getStore() ?? context, Scope.Scope, scope))(operation)
  // The promise resolves once the registration is made. `dispose` also becomes a function that
  // returns a promise, for a plugin that wants to end a registration before its scope closes.
  const register = (registration: Effect.Effect<Registration, never, Scope.Scope>) =>
    runInScope(registration).then(({ dispose }) => ({ dispose: () => runInScope(dispose) }))

  const adaptRegistry = <Draft, Seen = Draft>(
    { transform, reload }: Registry<Draft>,
    adaptDraft: (draft: Draft) => Seen
  ) => ({
    // The update may be asynchronous. Its promise is awaited as part of the transform, so changes
    // to the draft after an `await` still count, within the timeout.
    transform: (update: (draft: Seen) => unknown) =>
      register(transform((draft) => runWithTimeout(() => update(adaptDraft(draft))))),
    reload: () => runInScope(reload())
  })
  const unchanged = <Draft>(draft: Draft) => draft
  const { aisdk, integration, plugin } = host

  return {
    options: host.options,
    agent: adaptRegistry(host.agent, unchanged),
    catalog: adaptRegistry(host.catalog, unchanged),
    command: adaptRegistry(host.command, unchanged),
    reference: adaptRegistry(host.reference, unchanged),
    skill: adaptRegistry(host.skill, unchanged),
    integration: {
      ...adaptRegistry(integration, withPromisedMethods),
      connection: {
        active: (id: string) => runInScope(integration.connection.active(id)),
        resolve: (connection: Parameters<typeof integration.connection.resolve>[0]) =>
          runInScope(integration.connection.resolve(connection))
      }
    },
    aisdk: {
      // The hook gets the same event object as the registry passes in, not a copy, because hooks
      // answer by changing it.
      sdk: (hook: Hook<typeof aisdk.sdk>) => register(aisdk.sdk((event) => runWithTimeout(() => hook(event)))),
      language: (hook: Hook<typeof aisdk.language>) =>
        register(aisdk.language((event) => runWithTimeout(() => hook(event))))
    },
    plugin: {
      // The other plugin is adapted first, and gets its own host and scope when it loads. If
      // `setup` awaits this call, the time also counts towards the timeout of `setup`.
      add: (other: PromisePlugin) => runInScope(plugin.add(fromPromise(other))),
      remove: (id: string) => runInScope(plugin.remove(id))
    }
  }
}

/**
 * Takes the event type from the registering function, so for `aisdk.sdk` this is a function of an
 * SDKEvent. The result is `unknown` so that hooks may be async.
 */
type Hook<Register extends (hook: never) => unknown> = (event: Parameters<Parameters<Register>[0]>[0]) => unknown

/**
 * `label` is synchronous here as in OAuthImplementation, so it is passed on without conversion.
 */
interface PromisedOAuth {
  readonly authorize: (inputs: IntegrationInputs) => Awaitable<PromisedAuthorization>
  readonly refresh?: (value: OAuthCredential) => Awaitable<OAuthCredential>
  readonly label?: (value: OAuthCredential) => string
}
/**
 * `Omit` on the union merges its two modes, so the type no longer ties `mode` to the form of
 * `callback`. The optional `code` covers both, and the conversion below needs a cast to get back
 * to Authorization.
 */
type PromisedAuthorization = Omit<Authorization, "callback"> & {
  readonly callback: (code?: string) => Awaitable<OAuthCredential>
}
type PromisedMethod = Pick<MethodDeclaration, "integrationID"> & { readonly method: OAuthMethod } & PromisedOAuth

/**
 * Replaces only `method.update`. The spreads keep the other operations, which need no conversion.
 */
const withPromisedMethods = (draft: IntegrationDraft) => ({
  ...draft,
  method: {
    ...draft.method,
    // Only OAuth declarations have `authorize`, so its presence decides. Others contain no
    // functions to convert and go through as they are.
    update: (declaration: PromisedMethod | Exclude<MethodDeclaration, OAuthImplementation>) =>
      draft.method.update("authorize" in declaration ? toMethodDeclaration(declaration) : declaration)
  }
})

/** Converts the functions of a sign-in. They have no timeout, since the user may take long. */
const toMethodDeclaration = ({ authorize, refresh, ...rest }: PromisedMethod): MethodDeclaration => ({
  ...rest,
  // Two steps return promises: `authorize` itself, and later the `callback` in its result. Both
  // are wrapped, while the other fields of the result are kept. `refresh` is added only if the
  // plugin has one, so that its absence stays visible.
  authorize: (inputs) =>
    Effect.map(
      runPluginFunction(() => authorize(inputs)),
      ({ callback, ...authorization }) =>
        ({ ...authorization, callback: (code?: string) => runPluginFunction(() => callback(code)) }) as Authorization
    ),
  ...(refresh && { refresh: (value) => runPluginFunction(() => refresh(value)) })
})
