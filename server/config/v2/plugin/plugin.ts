// Manages the plugins of a location. Each has its own scope, so that all its registrations are removed with it.

import { Cause, Context, Deferred, Effect, Exit, Layer, Schema, Scope } from "effect"
import { Event } from "#common/records/event.ts"
import { ReferenceSource } from "#common/records/v2/reference.ts"
import { PluginError, pluginError } from "#server/config/plugin/specifier.ts"
import { AgentV2 } from "#server/config/v2/agent.ts"
import { CommandV2 } from "#server/config/v2/command.ts"
import type { PluginDefinition, PluginHost } from "#server/config/v2/plugin/host.ts"
import { CatalogPlugins } from "#server/config/v2/plugin/provider-host.ts"
import { ReferenceV2 } from "#server/config/v2/reference/reference.ts"
import { SkillSource, SkillV2 } from "#server/config/v2/skill.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { afterBatch, batch, type Registry } from "#server/runtime/registry/state.ts"

/**
 * Control runs from `add` through the lock for the id into `load`, which runs the plugin against
 * the shared `host` and keeps its scope in `openScopes` only on success. `add` then settles the
 * result that `wait` reads. `remove` takes the same lock and closes the scope.
 */
export class PluginV2 extends Context.Service<
  PluginV2,
  {
    /** Loads a plugin and replaces the one with the same id. If it fails, all its registrations are removed. */
    readonly add: (plugin: PluginDefinition) => Effect.Effect<void, PluginError>
    readonly remove: (id: string) => Effect.Effect<void>
    /** Waits until the plugin's contributions are registered. Fails if its last load has failed. */
    readonly wait: (id: string) => Effect.Effect<void, PluginError>
  }
>()("@kestrune/v2/Plugin") {
  static readonly layer = Layer.effect(PluginV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: PluginV2,
    layer: PluginV2.layer,
    dependencies: [
      AgentV2.node,
      CatalogPlugins.node,
      CommandV2.node,
      EventV2.node,
      Location.node,
      ReferenceV2.node,
      SkillV2.node
    ]
  })
}

function* make() {
  const events = yield* EventV2
  const location = yield* Location
  // Keyed by plugin id, so that an `add` that arrives during a removal of the same id waits for
  // it, while other ids go on.
  const mutex = KeyedMutex.makeUnsafe<string>()
  // Holds scopes of successful loads only. A failed load closes its scope itself and leaves no
  // entry here.
  const openScopes = new Map<string, Scope.Closeable>()
  // Ids from the start of `add` until its result has been handed over. `add` and `remove` check
  // this set before they ask for the lock.
  const loading = new Set<string>()
  /** The result of each plugin's last load, for callers of `wait`. */
  const outcomes = new Map<string, Deferred.Deferred<void, PluginError>>()
  // Parent of every plugin scope. It is made by hand and not tied to the layer, so the finalizer
  // below has to close it, which closes the plugins' scopes with it.
  const allPlugins = yield* Scope.make()
  yield* Effect.addFinalizer(() =>
    batch(
      Effect.suspend(() => {
        openScopes.clear()
        return Scope.close(allPlugins, Exit.void)
      })
    )
  )

  // Creates a pending result if there is none, so `wait` may be called before the plugin's first
  // `add`.
  const outcomeOf = (id: string) => {
    const outcome = outcomes.get(id) ?? Deferred.makeUnsafe<void, PluginError>()
    outcomes.set(id, outcome)
    return outcome
  }
  /** Resets a finished result. Callers that are still waiting also wait for the next load. */
  const resetOutcome = (id: string) => {
    const outcome = outcomes.get(id)
    // A pending result must stay in the map, because callers of `wait` already hold it and a new
    // one would leave them waiting forever.
    if (outcome !== undefined && Deferred.isDoneUnsafe(outcome)) outcomes.delete(id)
  }

  // A finalizer that fails is only logged, so a broken plugin can't stop its own replacement or
  // removal.
  const close = (scope: Scope.Closeable, exit: Exit.Exit<unknown, unknown>) =>
    Effect.ignoreCause(Scope.close(scope, exit), { log: "Warn" })

  const unload = (id: string) =>
    Effect.suspend(() => {
      const scope = openScopes.get(id)
      openScopes.delete(id)
      return scope === undefined ? Effect.void : close(scope, Exit.void)
    })

  /**
   * Returns the plugin's failure as a result, since the registries must be rebuilt in any case, without the plugin that
   * it replaces.
   */
  const load = Effect.fnUntraced(function* ({ id, effect }: PluginDefinition) {
    // The predecessor goes first, even if the new plugin then fails: a failed replacement doesn't
    // bring the old one back.
    yield* unload(id)
    const scope = yield* Scope.fork(allPlugins)
    // `suspend` turns an exception thrown by the plugin function itself into a failed exit. `add`
    // is uninterruptible, so the plugin's own code is made interruptible again here, and since an
    // interruption also ends up in `exit`, the cleanup below still runs.
    const exit = yield* Effect.suspend(() => effect(host)).pipe(
      Scope.provide(scope),
      Effect.withSpan("Plugin.load", { attributes: { "plugin.id": id } }),
      Effect.interruptible,
      Effect.exit
    )
    // Closing the scope removes whatever the plugin registered before it failed.
    if (Exit.isFailure(exit)) yield* close(scope, exit)
    else {
      openScopes.set(id, scope)
      yield* events.publish(Event.PluginAdded, { id }, { location })
    }
    return exit
  })

  const add = Effect.fnUntraced(function* (plugin: PluginDefinition) {
    const { id } = plugin
    loading.add(id)
    resetOutcome(id)
    // `load` succeeds with an Exit, and `flatten` turns a failed one back into an error once the
    // batch is over. The unload in `tapCause` finds no scope if the plugin itself failed; it
    // matters when the batch fails after a successful load. `sandbox` exposes the whole cause, so
    // that defects and interruptions also reach callers as a PluginError.
    yield* batch(load(plugin)).pipe(
      Effect.flatten,
      // A registry may also have refused the plugin's contributions.
      Effect.tapCause(() => Effect.ignoreCause(batch(unload(id)), { log: "Warn" })),
      Effect.sandbox,
      Effect.mapError(pluginFailure),
      Effect.onExit((exit) => afterBatch(Deferred.done(outcomeOf(id), Exit.asVoid(exit)))),
      Effect.ensuring(Effect.sync(() => loading.delete(id)))
    )
  }, Effect.uninterruptible)

  const service = PluginV2.of({
    // A plugin that adds itself while it loads would ask for the lock that its outer `add` holds.
    // The check comes before the lock, so this ends at once as a defect and not as a PluginError.
    add: (plugin) =>
      Effect.suspend(() =>
        loading.has(plugin.id)
          ? Effect.die(new Error(`Plugin load cycle detected for ${plugin.id}`))
          : mutex.withLock(plugin.id)(add(plugin))
      ),
    remove: (id) =>
      Effect.suspend(() => {
        if (loading.has(id)) return Effect.die(new Error(`Cannot remove plugin ${id} while it is loading`))
        // Resetting the result means that a later `wait` for this id waits for a new load and
        // doesn't return the old one's result.
        const removal = Effect.andThen(
          Effect.sync(() => resetOutcome(id)),
          batch(unload(id))
        )
        // Only the removal is uninterruptible, not the wait for the lock.
        return mutex.withLock(id)(Effect.uninterruptible(removal))
      }),
    // For an id that is never loaded, this waits without end.
    wait: (id) => Effect.suspend(() => Deferred.await(outcomeOf(id)))
  })
  // `host` and `service` need each other. `load` reads `host` only when an `add` runs, which is
  // after this assignment.
  const host = yield* makeHost(service)
  return service
}

/**
 * `squash` reduces the cause to one value. A PluginError is kept as it is, and anything else is
 * wrapped.
 */
function pluginFailure(cause: Cause.Cause<unknown>) {
  const failure = Cause.squash(cause)
  return failure instanceof PluginError ? failure : pluginError(failure)
}

const makeHost = Effect.fnUntraced(function* (plugins: PluginV2["Service"]) {
  const { aisdk, catalog, integration } = yield* CatalogPlugins
  const references = yield* ReferenceV2
  const skills = yield* SkillV2
  return {
    options: {},
    agent: registryOf(yield* AgentV2),
    command: registryOf(yield* CommandV2),
    aisdk,
    catalog,
    integration,
    plugin: { add: plugins.add, remove: plugins.remove },
    reference: registryOf(references, (draft) => ({
      ...draft,
      // Decoding throws on invalid data, so a bad source never reaches the registry's own draft.
      add: (name, source) => draft.add(name, decodeReferenceSource(source))
    })),
    skill: registryOf(skills, (draft) => ({ ...draft, source: (source) => draft.source(decodeSkillSource(source)) }))
  } satisfies PluginHost
})

/**
 * Copies only `transform` and `reload`, so that further methods of a service, such as `list` of
 * ReferenceV2, don't appear on the host. Each update gets the adapted draft in place of the
 * original.
 */
const registryOf = <Draft>(
  { transform, reload }: Registry<Draft>,
  adaptDraft: (draft: Draft) => Draft = (draft) => draft
): Registry<Draft> => ({ transform: (update) => transform((draft) => update(adaptDraft(draft))), reload })

// External plugins may pass invalid data.
const decodeReferenceSource = Schema.decodeUnknownSync(ReferenceSource)
const decodeSkillSource = Schema.decodeUnknownSync(SkillSource)
