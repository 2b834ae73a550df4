// Builds the services that exist once per location: a directory, possibly in a workspace.

import { resolve } from "node:path"
import { Context, Effect, Exit, Latch, Layer, Option, RcMap, Scope } from "effect"
import { Event, type GlobalEvent } from "#common/records/event.ts"
import { cacheSuccess } from "#server/runtime/cache-success.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { currentInstance, type Instance, WorkspaceRef } from "#server/runtime/instance/instance.ts"
import { InstanceBootstrap } from "#server/runtime/instance/store.ts"
import { LayerNode, type Replacement } from "#server/runtime/layer-node.ts"

/** The location that a service was built for. Can be used as the `location` of an event. */
export class Location extends Context.Service<
  Location,
  {
    readonly directory: string
    readonly workspaceID?: string
    /** `directory` is the root of the working tree. */
    readonly project: { readonly id: string; readonly directory: string }
    readonly vcs?: "git"
  }
>()("@kestrune/Location") {
  static readonly node = LayerNode.unbound(Location, "location")
}

/**
 * Opens when the location's services are replaced by new ones. Runs that wait for the user's answer then have to stop,
 * because clients no longer see their question.
 */
export class LocationReplaced extends Context.Service<LocationReplaced, Latch.Latch>()("@kestrune/LocationReplaced") {}

export class LocationServiceMap extends Context.Service<
  LocationServiceMap,
  {
    /** The services of a location. They are built on first use and kept at least until the caller's scope closes. */
    readonly get: (location: Location["Service"]) => Effect.Effect<Context.Context<never>, never, Scope.Scope>
    /** Returns one service of the current instance's location. It must have scope "location". */
    readonly service: <Id, Shape>(service: Context.Key<Id, Shape>) => Effect.Effect<Shape, never, Scope.Scope>
    /**
     * Returns the services of the second runtime, together with those of `get` and all shared ones. Loads the second
     * runtime on first use.
     */
    readonly runtime: (place: Place) => Effect.Effect<Context.Context<never>, never, Scope.Scope>
    /** The services that all locations share. Can be used even if the folder no longer exists. */
    readonly shared: Effect.Effect<Context.Context<never>>
    /** The next caller gets new services for the directory. The old ones are closed when they are no longer in use. */
    readonly invalidate: (directory: string) => Effect.Effect<void>
    /** Has to be called at the end: the second runtime uses this service too, so neither would close before the other. */
    readonly closeSecondRuntime: Effect.Effect<void>
  }
>()("@kestrune/example/LocationServiceMap") {
  static readonly node = LayerNode.unbound(LocationServiceMap, "global")
}

interface Place {
  readonly directory: string
  readonly workspaceID?: string | undefined
}

interface SecondRuntime {
  readonly load: () => Promise<{
    readonly services: LayerNode
    readonly slots: readonly Replacement[]
    /** Runs in each new location and returns when it can be used. */
    readonly ready: Effect.Effect<void, never, any>
  }>
  /** Compiles the services that locations share, with the replacements of the application. */
  readonly compile: (shared: LayerNode, slots: readonly Replacement[]) => Layer.Layer<never, unknown>
}

/** Returns the replacement for `LocationServiceMap.node`. Services that locations share become its dependencies. */
export function buildLocationServiceMap(services: LayerNode, second?: SecondRuntime) {
  const hoist = LayerNode.hoister(["global", "application"])
  const { node, hoisted } = hoist(services)
  const load = Effect.promise(async () => {
    if (second === undefined) throw new Error("this application has no second runtime")
    const { services: secondServices, slots, ready } = await second.load()
    // `locate` below needs the bootstrap to find the project of a directory.
    const all = hoist(LayerNode.group([services, secondServices, InstanceBootstrap.node]), slots)
    return { node: all.node, shared: second.compile(all.hoisted, slots), ready }
  })
  return LayerNode.makeGlobalNode({
    service: LocationServiceMap,
    layer: Layer.effect(LocationServiceMap, make(node, load)),
    dependencies: [hoisted]
  })
}

interface Loaded {
  readonly node: LayerNode
  readonly shared: Layer.Layer<never, unknown>
  readonly ready: Effect.Effect<void, never, any>
}

const make = Effect.fnUntraced(function* (services: LayerNode, load: Effect.Effect<Loaded>) {
  const scope = yield* Scope.fork(yield* Effect.scope)
  const outerContext = yield* Effect.context<never>()
  const memoMap = Context.getOption(outerContext, Layer.CurrentMemoMap)

  const secondRuntime = cacheSuccess(
    outerContext,
    Effect.gen(function* () {
      const { node, shared, ready } = yield* load
      const map = Option.getOrElse(memoMap, Layer.makeMemoMapUnsafe)
      return { node, ready, context: yield* Effect.orDie(Layer.buildWithMemoMap(shared, map, scope)) }
    }).pipe(Effect.withSpan("LocationServiceMap.load"))
  )

  const latches = new WeakMap<Location["Service"], Latch.Latch>()
  const map = yield* RcMap.make({
    idleTimeToLive: "60 minutes",
    lookup: Effect.fnUntraced(function* (location: Location["Service"]) {
      const { directory, workspaceID } = location
      yield* Effect.logInfo("booting location services", { directory, ...(workspaceID && { workspaceID }) })
      const scope = yield* Scope.Scope
      const replaced = Latch.makeUnsafe()
      latches.set(location, replaced)
      const memoMap = Layer.makeMemoMapUnsafe()
      const compile = LayerNode.compiler()
      const locationReplacement: Replacement = [Location.node, Layer.succeed(Location, location)]
      const build = (node: LayerNode) =>
        Effect.orDie(Layer.buildWithMemoMap(compile(node, [locationReplacement]), memoMap, scope))
      const runtime = Effect.gen(function* () {
        const { node, context, ready } = yield* secondRuntime
        const all = Context.merge(context, yield* Effect.provideContext(build(node), context))
        yield* Effect.provideContext(ready as Effect.Effect<void>, all)
        return Context.add(all, LocationReplaced, replaced)
      })
      return { context: yield* build(services), runtime: cacheSuccess(outerContext, runtime) }
    })
  })

  const entryOf = (location: Location["Service"]) =>
    Effect.tapDefect(RcMap.get(map, location), () => RcMap.invalidate(map, location))

  const replaceAll = Effect.fnUntraced(function* (isStale: (location: Location["Service"]) => boolean) {
    for (const location of [...(yield* RcMap.keys(map))].filter(isStale)) {
      yield* RcMap.invalidate(map, location)
      latches.get(location)?.openUnsafe()
    }
  })
  // Sent when the settings change, which affects all locations.
  const run = Effect.runForkWith(outerContext)
  const onDisposal = ({ payload }: GlobalEvent) => {
    if (payload.type === Event.GlobalDisposed.type) run(replaceAll(() => true))
  }
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on(onDisposal)),
    () => Effect.sync(() => GlobalBus.off(onDisposal))
  )

  /** Returns an open location if there is one, which avoids calling git. */
  const locate = Effect.fnUntraced(function* ({ directory, workspaceID }: Place) {
    const path = yield* Effect.promise(() => realPath(directory).catch(() => resolve(directory)))
    const isRequested = (location: Location["Service"]) =>
      location.directory === path && location.workspaceID === (workspaceID || undefined)
    const known = [...(yield* RcMap.keys(map))].findLast(isRequested)
    if (known !== undefined) return known
    const { locate } = Context.getUnsafe((yield* secondRuntime).context, InstanceBootstrap)
    return locationOf({ directory: path, ...(yield* locate(path)) }, workspaceID)
  })

  return LocationServiceMap.of({
    get: (location) => Effect.map(entryOf(location), ({ context }) => context),
    service: (service) =>
      Effect.map(Effect.flatMap(currentLocation, entryOf), ({ context }) => Context.getUnsafe(context, service)),
    runtime: Effect.fnUntraced(function* (place) {
      const location = yield* locate(place)
      const { runtime } = yield* entryOf(location)
      return yield* Effect.tapDefect(runtime, () => RcMap.invalidate(map, location))
    }),
    shared: Effect.map(secondRuntime, ({ context }) => context),
    invalidate: (directory) => replaceAll((location) => location.directory === directory),
    closeSecondRuntime: Scope.close(scope, Exit.void)
  })
})

export const currentLocation = Effect.gen(function* () {
  return locationOf(yield* currentInstance, yield* WorkspaceRef)
})

const locationOf = (
  { directory, worktree, project }: Pick<Instance, "directory" | "worktree" | "project">,
  workspaceID: string | undefined
) =>
  Location.of({
    directory,
    ...(workspaceID && { workspaceID }),
    project: { id: project.id, directory: worktree },
    ...(project.vcs !== undefined && { vcs: project.vcs })
  })
