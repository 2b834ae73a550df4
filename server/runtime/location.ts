// Services that exist once for each location: a directory, perhaps inside a workspace.

import { resolve } from "node:path"
import { Context, Effect, Latch, Layer, Option, RcMap, Scope } from "effect"
import { Event, type GlobalEvent } from "#common/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { currentInstance, type Instance, WorkspaceRef } from "#server/runtime/instance/instance.ts"
import { InstanceBootstrap } from "#server/runtime/instance/store.ts"
import { LayerNode, type Replacement } from "#server/runtime/layer-node.ts"
import { once } from "#server/runtime/once.ts"

/** The location that a service was built for. It fits the `location` of an event as it is. */
export class Location extends Context.Service<
  Location,
  {
    readonly directory: string
    readonly workspaceID?: string
    /** Its `directory` is the root of the working tree. */
    readonly project: { readonly id: string; readonly directory: string }
    readonly vcs?: "git"
  }
>()("@kestrune/Location") {
  static readonly node = LayerNode.unbound(Location, "location")
}

/**
 * Opens when later users of the location get new services. What waits for the user must not go on then: nobody would find
 * what it asks.
 */
export class LocationReplaced extends Context.Service<LocationReplaced, Latch.Latch>()("@kestrune/LocationReplaced") {}

export class LocationServiceMap extends Context.Service<
  LocationServiceMap,
  {
    /** The services of a location, built on first use and kept at least as long as the caller's scope. */
    readonly get: (location: Location["Service"]) => Effect.Effect<Context.Context<never>, never, Scope.Scope>
    /** One service of the current instance's location; it must be among the location services of the application. */
    readonly service: <Id, Shape>(service: Context.Key<Id, Shape>) => Effect.Effect<Shape, never, Scope.Scope>
    /**
     * Likewise those of the second runtime, together with all that `get` gives and with every service that they share
     * with other locations. They are loaded when somebody first asks for them.
     */
    readonly runtime: (place: Place) => Effect.Effect<Context.Context<never>, never, Scope.Scope>
    /** The services that all locations share, also for work on a folder that is gone. */
    readonly shared: Effect.Effect<Context.Context<never>>
    /** The next user gets new services for the directory; the present ones close when nobody holds them any more. */
    readonly invalidate: (directory: string) => Effect.Effect<void>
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
    /** Runs in a new location, and returns when it can be used. */
    readonly ready: Effect.Effect<void, never, any>
  }>
  /** Compiles what locations share, as the application has been compiled. */
  readonly compile: (shared: LayerNode, slots: readonly Replacement[]) => Layer.Layer<never, unknown>
}

/** What replaces `LocationServiceMap.node`. All that the services share becomes its dependency, and is built once. */
export function buildLocationServiceMap(services: LayerNode, second?: SecondRuntime) {
  const hoist = LayerNode.hoister(["global", "application"])
  const { node, hoisted } = hoist(services)
  const load = Effect.promise(async () => {
    if (second === undefined) throw new Error("this application has no second runtime")
    const { services: more, slots, ready } = await second.load()
    // The bootstrap knows which project a directory belongs to.
    const all = hoist(LayerNode.group([services, more, InstanceBootstrap.node]), slots)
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
  const scope = yield* Effect.scope
  const surroundings = yield* Effect.context<never>()
  const memoMap = Context.getOption(surroundings, Layer.CurrentMemoMap)

  const second = once(
    surroundings,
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
      const own: Replacement = [Location.node, Layer.succeed(Location, location)]
      const build = (node: LayerNode) => Effect.orDie(Layer.buildWithMemoMap(compile(node, [own]), memoMap, scope))
      const runtime = Effect.gen(function* () {
        const { node, context, ready } = yield* second
        const all = Context.merge(context, yield* Effect.provideContext(build(node), context))
        yield* Effect.provideContext(ready as Effect.Effect<void>, all)
        return Context.add(all, LocationReplaced, replaced)
      })
      return { context: yield* build(services), runtime: once(surroundings, runtime) }
    })
  })

  const entry = (location: Location["Service"]) =>
    Effect.tapDefect(RcMap.get(map, location), () => RcMap.invalidate(map, location))

  const replaceAll = Effect.fnUntraced(function* (isStale: (location: Location["Service"]) => boolean) {
    for (const location of [...(yield* RcMap.keys(map))].filter(isStale)) {
      yield* RcMap.invalidate(map, location)
      latches.get(location)?.openUnsafe()
    }
  })
  // The settings of all folders may have changed.
  const run = Effect.runForkWith(surroundings)
  const onDisposal = ({ payload }: GlobalEvent) => {
    if (payload.type === Event.GlobalDisposed.type) run(replaceAll(() => true))
  }
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on(onDisposal)),
    () => Effect.sync(() => GlobalBus.off(onDisposal))
  )

  /** A location that is open is found without asking git again. */
  const locate = Effect.fnUntraced(function* ({ directory, workspaceID }: Place) {
    const path = yield* Effect.promise(() => realPath(directory).catch(() => resolve(directory)))
    const isMeant = (location: Location["Service"]) =>
      location.directory === path && location.workspaceID === (workspaceID || undefined)
    const known = [...(yield* RcMap.keys(map))].findLast(isMeant)
    if (known !== undefined) return known
    const { locate } = Context.getUnsafe((yield* second).context, InstanceBootstrap)
    return locationOf({ directory: path, ...(yield* locate(path)) }, workspaceID)
  })

  return LocationServiceMap.of({
    get: (location) => Effect.map(entry(location), ({ context }) => context),
    service: (service) =>
      Effect.map(Effect.flatMap(currentLocation, entry), ({ context }) => Context.getUnsafe(context, service)),
    runtime: Effect.fnUntraced(function* (place) {
      const location = yield* locate(place)
      const { runtime } = yield* entry(location)
      return yield* Effect.tapDefect(runtime, () => RcMap.invalidate(map, location))
    }),
    shared: Effect.map(second, ({ context }) => context),
    invalidate: (directory) => replaceAll((location) => location.directory === directory)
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
