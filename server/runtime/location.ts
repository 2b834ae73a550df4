// Services that exist once for each location: a directory, perhaps inside a workspace.

import { Context, Effect, Layer, RcMap, Scope } from "effect"
import { currentInstance, WorkspaceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode, type Replacement } from "#server/runtime/layer-node.ts"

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

export class LocationServiceMap extends Context.Service<
  LocationServiceMap,
  {
    /** The services of a location, built on first use and kept at least as long as the caller's scope. */
    readonly get: (location: Location["Service"]) => Effect.Effect<Context.Context<never>, never, Scope.Scope>
    /** One service of the current instance's location; it must be among the location services of the application. */
    readonly service: <Id, Shape>(service: Context.Key<Id, Shape>) => Effect.Effect<Shape, never, Scope.Scope>
    /** The next user gets new services for the directory; the present ones close when nobody holds them any more. */
    readonly invalidate: (directory: string) => Effect.Effect<void>
  }
>()("@kestrune/example/LocationServiceMap") {
  static readonly node = LayerNode.unbound(LocationServiceMap, "global")
}

/** What replaces `LocationServiceMap.node`. All that the services share becomes its dependency, and is built once. */
export const buildLocationServiceMap = (services: LayerNode, replacements: ReadonlyArray<Replacement> = []) => {
  const { node, hoisted } = LayerNode.hoist(services, ["global", "application"], replacements)
  return LayerNode.makeGlobalNode({
    service: LocationServiceMap,
    layer: Layer.effect(LocationServiceMap, make(node)),
    dependencies: [hoisted]
  })
}

const make = Effect.fnUntraced(function* (services: LayerNode) {
  const map = yield* RcMap.make({
    idleTimeToLive: "60 minutes",
    lookup: Effect.fnUntraced(function* (location: Location["Service"]) {
      const { directory, workspaceID } = location
      yield* Effect.logInfo("booting location services", { directory, ...(workspaceID && { workspaceID }) })
      const layer = LayerNode.compile(services, [[Location.node, Layer.succeed(Location, location)]])
      return yield* Effect.orDie(Layer.buildWithMemoMap(layer, Layer.makeMemoMapUnsafe(), yield* Scope.Scope))
    })
  })

  const get = (location: Location["Service"]) =>
    Effect.tapDefect(RcMap.get(map, location), () => RcMap.invalidate(map, location))

  return LocationServiceMap.of({
    get,
    service: (service) => Effect.map(Effect.flatMap(currentLocation, get), Context.getUnsafe(service)),
    invalidate: Effect.fnUntraced(function* (directory) {
      const stale = [...(yield* RcMap.keys(map))].filter((location) => location.directory === directory)
      yield* Effect.forEach(stale, (location) => RcMap.invalidate(map, location), { discard: true })
    })
  })
})

export const currentLocation = Effect.gen(function* () {
  const { directory, worktree, project } = yield* currentInstance
  const workspaceID = yield* WorkspaceRef
  return Location.of({
    directory,
    ...(workspaceID !== undefined && { workspaceID }),
    project: { id: project.id, directory: worktree },
    ...(project.vcs !== undefined && { vcs: project.vcs })
  })
})
